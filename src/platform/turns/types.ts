/**
 * Runs something once the others that wait for the application's thread have had their turn. Needs
 * no timer: those stand still while an Android app is in the background.
 */
export type AfterOthers = (run: () => void) => void;
