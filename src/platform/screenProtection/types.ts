/** Keeps what is on screen out of screenshots, recordings and the list of recent apps. */
export interface ScreenProtection {
  /**
   * Nothing can be captured as long as one key asks for it. Holds for the window that is open, so it
   * is to be asked again in the next. Fails where the phone refuses.
   */
  preventCapture(key: string, isOn: boolean): Promise<void>;
}
