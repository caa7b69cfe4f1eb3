import { type OfEachMarker, tagsWith } from "@/types/markers";

/**
 * What stands for media in a message's body, and may name a file of this phone or an address. Only
 * whole markers do: "[call] me tomorrow" was typed by somebody.
 */

/** Only "text" stays in a backup. What is "data" holds no brackets, "words" may. */
const STANDS_FOR: OfEachMarker<"media" | "once" | "several" | "data" | "words" | "text"> = {
  image: "media",
  video: "media",
  audio: "media",
  file: "media",
  multi: "several",
  viewonce: "once",
  gif: "media",
  sticker: "data",
  location: "data",
  contact: "text",
  poll: "words",
  post: "text",
  call: "data",
  group_invite: "data",
  join_request: "words",
};

/** With what it refers to, as it travels. A caption may follow. */
const REFERENCE = new RegExp(
  `^\\[(?:${tagsWith(STANDS_FOR, "media", "once")}):(?:.*:)?(?:blob|data|file|content|https?):`,
  "s",
);
const HEAD_OF_SEVERAL = /^\[multi:\d+\](?=\[)/;
/** Whoever types leaves a blank behind a colon. */
const WHOLE = new RegExp(
  `^\\[(?:(?:${tagsWith(STANDS_FOR, "words")}):\\S.*|(?:${tagsWith(STANDS_FOR, "media", "data")}):\\S[^\\]]*)\\]$`,
  "s",
);
/** Its caption was to be read once, too. */
const VIEW_ONCE = /^\[viewonce(?::video|:audio:\d+s)?\](?:\n|$)/;

function behindReferences(body: string): string {
  let rest = body.replace(HEAD_OF_SEVERAL, "");
  for (;;) {
    const end = rest.indexOf("]") + 1;
    if (end === 0 || !REFERENCE.test(rest.slice(0, end))) return rest;
    rest = rest.slice(end);
  }
}

export function withoutMedia(body: string): { text: string; hadMedia: boolean } {
  const caption = behindReferences(body);
  const text = WHOLE.test(caption) || VIEW_ONCE.test(caption) ? "" : caption;
  return { text, hadMedia: text !== body };
}
