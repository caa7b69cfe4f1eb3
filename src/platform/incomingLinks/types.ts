/** Links by which the system opens the app. */
export interface IncomingLinks {
  /**
   * The one that opened the app's window; null for none, and for a window that only takes the place
   * of one that followed it. To be asked once in each window.
   */
  ofWindow(): Promise<string | null>;
  /** Told of those that come later, for as long as the app runs. */
  onLink(listener: (link: string) => void): void;
}
