import { utf8 } from "@/utils/encoding";

/** About a hundred pages. What is longer would stop both phones for a while, and goes as a file. */
export const MAX_TEXT_BYTES = 200_000;

/** How the app's own messages begin. Stickers don't count: they are picked into the text. */
const LIKE_A_MARKER =
  /^(?:📍|\[viewonce\]|\[(?:image|video|audio|file|multi|viewonce|call|group_invite|join_request|contact|gif|location|poll|post):)/;

/**
 * What somebody has typed, as it is sent. Behind a blank it is read as a text by every phone, whatever
 * it begins with. Fails with "text_too_long", before anything is stored.
 */
export function typedText(text: string): string {
  if (utf8(JSON.stringify(text)).length > MAX_TEXT_BYTES) throw new Error("text_too_long");
  return LIKE_A_MARKER.test(text) ? ` ${text}` : text;
}
