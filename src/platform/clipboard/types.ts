export interface Clipboard {
  /** A sensitive text is left out of the system's previews and suggestions, where it has them. */
  write(text: string, options?: { sensitive: boolean }): Promise<void>;
  /** Empties it, whoever has written last. */
  clear(): Promise<void>;
  /** Empties it if it still holds a sensitive text of this app. Where that can't be told, it stays. */
  emptyOwn(): Promise<void>;
  /** Empty when there is no text. */
  read(): Promise<string>;
}
