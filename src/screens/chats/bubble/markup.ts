import { universalToScheme } from "@/net/inviteLinks";

/** The small markup of message texts. It exists on screen only: what is stored keeps its marks. */
export type FormatSegment =
  | { kind: "plain" | "code" | "mention" | "bold" | "italic" | "strike"; text: string }
  | { kind: "url"; text: string; href: string };

/**
 * Ends at white space, and at the marks that usually close what a link stands in. Those that end a
 * sentence stay outside where nothing follows them.
 */
const LINK = String.raw`[^\s<>"')\]]*[^\s<>"')\].,;:!?…]`;

/** Its groups have no names, which the phone's engine doesn't tell to `matchAll`. */
const PATTERN = new RegExp(
  [
    String.raw`\u0060([^\u0060]+)\u0060`,
    String.raw`(\b(?:https?:\/\/|corvane:\/\/(?:v1|group\/v1|channel)\/)${LINK})`,
    String.raw`(^|\s)(@[A-Za-z0-9_-]{3,})`,
    String.raw`\*([^*\n]+)\*`,
    String.raw`_([^_\n]+)_`,
    "~([^~\\n]+)~",
  ].join("|"),
  "g",
);

/** Each is drawn as a text of its own. What follows so many of them stays as it was written. */
const MAX_MARKS = 200;

/** They could turn a link around, or swap its parts, so that it passes for another one. */
const TURNING = /[\u202a-\u202e\u2066-\u2069]+/g;
const RIGHT_TO_LEFT =
  /[\u0590-\u08ff\u200f\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;
/** Keep a link in its own order among words that are read from right to left. */
const [ISOLATE, ISOLATE_END] = ["\u2066", "\u2069"];

const withSafeLinks = (text: string): string =>
  text.includes("://") ? text.replace(TURNING, "") : text;

/** One pass from left to right; what begins first wins, and nothing is nested. */
export function parseMarkup(written: string): FormatSegment[] {
  const text = withSafeLinks(written);
  const isMixed = RIGHT_TO_LEFT.test(text);
  const segments: FormatSegment[] = [];
  const plain = (part: string) => {
    if (part) segments.push({ kind: "plain", text: part });
  };
  let end = 0;
  let left = MAX_MARKS;
  for (const match of text.matchAll(PATTERN)) {
    if (left-- === 0) break;
    plain(text.slice(end, match.index));
    const [whole, code, url, before, mention, bold, italic, strike] = match;
    end = match.index + whole.length;
    plain(before ?? "");
    if (url) {
      if (isMixed) plain(ISOLATE);
      segments.push({ kind: "url", text: url, href: url });
      if (isMixed) plain(ISOLATE_END);
    }
    const marked = { code, mention, bold, italic, strike };
    for (const kind of ["code", "mention", "bold", "italic", "strike"] as const) {
      const part = marked[kind];
      if (part) segments.push({ kind, text: part });
    }
  }
  plain(text.slice(end));
  return segments;
}

const WEB_LINK = new RegExp(String.raw`\bhttps?:\/\/${LINK}`);

export const firstWebLink = (text: string): string | null =>
  WEB_LINK.exec(withSafeLinks(text))?.[0] ?? null;

/** Links that lead back into the app can hold a mailbox or a group: nobody outside is asked. */
export function linkToPreview(text: string): string | null {
  const link = firstWebLink(text);
  return link && universalToScheme(link) === null ? link : null;
}
