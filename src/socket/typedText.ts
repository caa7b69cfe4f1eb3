import { type OfEachMarker, tagsWith } from "@/types/markers";
import { utf8 } from "@/utils/encoding";
import { GUARD, withoutGuard } from "@/utils/textGuard";

/** About a hundred pages. What is longer would stop both phones for a while, and goes as a file. */
export const MAX_TEXT_BYTES = 200_000;

/** What becomes of a typed text that begins so. Stickers are picked into the text. */
const WHEN_TYPED: OfEachMarker<"guarded" | "sent_as_it_is"> = {
  image: "guarded",
  video: "guarded",
  audio: "guarded",
  file: "guarded",
  multi: "guarded",
  viewonce: "guarded",
  gif: "guarded",
  sticker: "sent_as_it_is",
  location: "guarded",
  contact: "guarded",
  poll: "guarded",
  post: "guarded",
  call: "guarded",
  group_invite: "guarded",
  join_request: "guarded",
};
const LIKE_A_MARKER = new RegExp(
  `^(?:📍|\\[viewonce\\]|\\[(?:${tagsWith(WHEN_TYPED, "guarded")}):)`,
);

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

/** Earlier versions of the app put a blank where the guard stands now. */
export const receivedText = (text: string): string => text.replace(/^ (?=\[|📍)/u, GUARD);
