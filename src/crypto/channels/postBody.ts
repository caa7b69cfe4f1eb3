/*
 * Packs a channel post's text, sender name and media into one JSON string and unpacks it again.
 * Writing and reading run the name and the media through the same two cleaning functions, so a
 * field that fails its check is dropped on either side. A body that isn't a version 1 record with
 * a text comes back whole as the text.
 */
import type { ChannelMediaKind, ChannelPostMedia } from "@/types/feed";
import { isNumber, isRecord, isText, parseRecord } from "@/utils/json";

const KINDS: readonly ChannelMediaKind[] = ["image", "audio", "gif", "sticker", "video", "file"];
const MAX_URI = 2048;
const MAX_WORD = 128;
const MAX_NAME = 64;

interface PostBody {
  text: string;
  senderName: string | null;
  media: ChannelPostMedia | null;
}

/** Null when nothing is left of it. */
function cleanName(value: unknown): string | null {
  if (!isText(value)) return null;
  const name = [...value].filter((sign) => sign >= " " && sign !== "\u007f").join("");
  return name.trim().slice(0, MAX_NAME) || null;
}

const isKind = (value: unknown): value is ChannelMediaKind =>
  KINDS.includes(value as ChannelMediaKind);
const isWord = (value: unknown): value is string => isText(value) && value.length <= MAX_WORD;
const isLength = (value: unknown): value is number => isNumber(value) && value > 0;
const isDuration = (value: unknown): value is number => isNumber(value) && value >= 0;

function cleanMedia(value: unknown): ChannelPostMedia | null {
  if (!isRecord(value)) return null;
  const { kind, uri, mime, w, h, name, durationMs } = value;
  // A bad kind or uri rejects the whole media, while a bad optional field only drops itself: a
  // width of 0 is left out, a duration of 0 stays.
  if (!isKind(kind) || !isText(uri) || uri === "" || uri.length > MAX_URI) return null;
  return {
    kind,
    uri,
    ...(isWord(mime) && { mime }),
    ...(isLength(w) && { w }),
    ...(isLength(h) && { h }),
    ...(isWord(name) && { name }),
    ...(isDuration(durationMs) && { durationMs }),
  };
}

export function encodePostBody(
  text: string,
  senderName?: string | null,
  media?: ChannelPostMedia | null,
): string {
  const name = cleanName(senderName);
  const cleaned = cleanMedia(media);
  return JSON.stringify({
    v: 1,
    text,
    ...(name !== null && { senderName: name }),
    ...(cleaned && { media: cleaned }),
  });
}

/** Anything of another form is a text. */
export function openPostBody(body: string): PostBody {
  const { v, text, senderName, media } = parseRecord(body) ?? {};
  if (v !== 1 || !isText(text)) return { text: body, senderName: null, media: null };
  return { text, senderName: cleanName(senderName), media: cleanMedia(media) };
}
