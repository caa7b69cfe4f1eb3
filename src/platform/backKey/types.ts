/** The phone's back key. */
export interface BackKey {
  /**
   * The listener tells whether it used the key; else the phone does what it does by itself, and
   * leaves the app. Returns the function that stops listening.
   */
  onPress(listener: () => boolean): () => void;
  /** What the phone does by itself. A window that lies over the app hears the key alone. */
  leaveApp(): void;
}
