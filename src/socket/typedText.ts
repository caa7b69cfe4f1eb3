import { MARKER_TAGS } from "@/types/markers";
import { utf8 } from "@/utils/encoding";
import { GUARD, withoutGuard } from "@/utils/textGuard";

/** About a hundred pages. What is longer would stop both phones for a while, and goes as a file. */
export const MAX_TEXT_BYTES = 200_000;

/** How the app's own messages begin. Stickers don't count: they are picked into the text. */
const TAGS = MARKER_TAGS.filter((tag) => tag !== "sticker").join("|");
const LIKE_A_MARKER = new RegExp(`^(?:📍|\\[viewonce\\]|\\[(?:${TAGS}):)`);

/** What somebody has written. Every phone takes it for a text, whatever it begins with. */
export function asWords(text: string): string {
  const words = withoutGuard(text); // it may have been copied, or is written on
  return LIKE_A_MARKER.test(words) ? GUARD + words : words;
}

/**
 * What somebody has typed, as it is stored and sent. Fails with "text_too_long", before anything is
 * stored.
 */
export function typedText(text: string): string {
  if (utf8(JSON.stringify(text)).length > MAX_TEXT_BYTES) throw new Error("text_too_long");
  return asWords(text);
}

/** Each phone writes these lines into its chats by itself. Whatever comes like them was typed. */
const NEVER_SENT = /^\[(?:call|group_invite):/;

/** Earlier versions of the app put a blank where the guard stands now. */
export const receivedText = (text: string): string =>
  NEVER_SENT.test(text) ? GUARD + text : text.replace(/^ (?=\[|📍)/u, GUARD);
