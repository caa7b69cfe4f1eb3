/**
 * The phone's `OrvelWindowContent`. React Native draws nothing in the background, so whoever returns
 * to the app would see for a moment what was open, before the lock lies over it.
 */
export interface OrvelWindowContentModule {
  /**
   * While it is on, each `onPause` hides what the app's window and its dialogs show. A window or
   * dialog that opens later isn't hidden. Turning it off also shows what is hidden.
   */
  hideOnPause(isOn: boolean): Promise<unknown>;
  /** Until the next `onPause`. Does nothing before `onResume`. */
  show(): Promise<unknown>;
}
