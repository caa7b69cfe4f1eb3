export interface Clipboard {
  /** A sensitive text is left out of the system's previews and suggestions, where it has them. */
  write(text: string, options?: { sensitive: boolean }): Promise<void>;
}
