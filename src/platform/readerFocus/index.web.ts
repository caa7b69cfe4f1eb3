import type { ReaderFocus } from "./types";

/** Browsers' readers keep their own place. */
export const readerFocus: ReaderFocus = { onClicks: () => ({}), moveTo: () => {} };
