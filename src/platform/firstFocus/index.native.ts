/**
 * How long a field that is to be written in at once waits for the focus. Android shows the keyboard
 * only in a window that has the focus itself, which a dialog gets some time after it was drawn.
 */
export const FIRST_FOCUS_DELAY_MS: number | null = 250;
