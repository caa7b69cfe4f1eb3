/**
 * Stands before a text that begins like one of the app's own messages, so that no phone takes it for
 * one. It has no width, and isn't white space: nothing cuts it off.
 */
export const GUARD = "\u2060";

/** For what leaves the chats, such as a copy. */
export const withoutGuard = (text: string): string =>
  text.startsWith(GUARD) ? text.slice(1) : text;
