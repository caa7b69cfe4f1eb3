export interface Headphones {
  /**
   * Called as they come off, also those without a wire: what plays would go on aloud. Returns the function
   * that stops listening.
   */
  onUnplug(listener: () => void): () => void;
}
