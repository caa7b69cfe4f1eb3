/** The phone's back key. */
export interface BackKey {
  /**
   * The listener tells whether it used the key; else the phone does what it does by itself, and
   * leaves the app. Returns the function that stops listening.
   */
  onPress(listener: () => boolean): () => void;
}
