/** Links by which the system opens the app. */
export interface IncomingLinks {
  /** The one that started it. Given once. */
  first(): Promise<string | null>;
  /** Returns the function that stops listening. */
  onLink(listener: (link: string) => void): () => void;
}
