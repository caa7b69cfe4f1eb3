import { files } from "@/platform/files";
import type { Message } from "@/types/message";
import { fromB64 } from "@/utils/encoding";
import { isPeerMediaRef, parseGroupPostMarker, parseMultiPayload } from "../bodyMarkers";
import { asWords, receivedText } from "../typedText";

/**
 * A peer's text as it is stored: the markers that carry media are taken apart. Blobs stay encrypted
 * and are named by their references; inline media become files.
 */
type ResolvedText = Pick<Message, "body" | "mediaUri" | "attachments"> & {
  /** Undefined where no marker tells it. */
  type?: string;
};

interface InlineFile {
  prefix: string;
  extension: string;
}

interface Media {
  ref: string;
  /** How an inline one is kept. */
  file: InlineFile;
}

type Marked = ResolvedText & { media?: Media };

/** Of a scheduled post's picture it begins with the post's marker. */
const captionIn = (text: string): string =>
  parseGroupPostMarker(text).isPost ? text : asWords(receivedText(text));

const bodyWithCaption = (marker: string, caption: string): string =>
  caption.trim() ? `${marker}\n${caption.trim()}` : marker;

/** "[tag:<reference>]<caption>" */
function splitReference(text: string, tag: string): { ref: string; caption: string } | null {
  const end = text.indexOf("]");
  if (!text.startsWith(tag) || end < 0) return null;
  return { ref: text.slice(tag.length, end), caption: text.slice(end + 1) };
}

function parseAudio(text: string): Marked | null {
  if (!text.endsWith("]")) return null; // or a long text would be searched from every "s:" in it
  const [, seconds, ref] = /^\[audio:(.+?)s:(.*)\]$/s.exec(text) ?? [];
  if (seconds === undefined || ref === undefined) return null;
  const resolved = { body: `[audio:${seconds}s]`, type: "audio" };
  const file = { prefix: "audio", extension: "m4a" };
  return isPeerMediaRef(ref) ? { ...resolved, media: { ref, file } } : resolved;
}

function parsePictureOrVideo(text: string): Marked | null {
  for (const [type, prefix, extension] of [
    ["image", "img", "jpg"],
    ["video", "video", "mp4"],
  ] as const) {
    const found = splitReference(text, `[${type}:`);
    if (!found) continue;
    const body = captionIn(found.caption);
    return { body, type, media: { ref: found.ref, file: { prefix, extension } } };
  }
  return null;
}

function parseViewOnceAudio(text: string): Marked | null {
  const [, length, ref] = /^\[viewonce:audio:([^:]*):(.*)\]$/s.exec(text) ?? [];
  if (length === undefined || ref === undefined) return null;
  if (!isPeerMediaRef(ref)) return { body: `[viewonce:audio:${length}]`, type: "view_once" };
  const seconds = Number.parseInt(length, 10) || 0;
  const file = { prefix: "viewonce_audio", extension: "m4a" };
  return { body: `[viewonce:audio:${seconds}s]`, type: "view_once", media: { ref, file } };
}

function parseViewOnce(text: string): Marked | null {
  if (text.startsWith("[viewonce:blob:")) {
    const found = splitReference(text, "[viewonce:");
    if (!found) return null;
    const body = bodyWithCaption("[viewonce]", found.caption);
    return { body, type: "view_once", media: { ref: found.ref, file: VIEW_ONCE_PICTURE } };
  }
  const [, content] = /^\[viewonce:(data:.*)\]$/s.exec(text) ?? [];
  if (content === undefined) return null;
  const captionAt = content.indexOf("|"); // the first: the data have none, a caption may
  const ref = captionAt < 0 ? content : content.slice(0, captionAt);
  const caption = captionAt < 0 ? "" : content.slice(captionAt + 1);
  const isVideo = ref.startsWith("data:video");
  return {
    body: bodyWithCaption(isVideo ? "[viewonce:video]" : "[viewonce]", caption),
    type: "view_once",
    media: { ref, file: isVideo ? { ...VIEW_ONCE_PICTURE, extension: "mp4" } : VIEW_ONCE_PICTURE },
  };
}

const VIEW_ONCE_PICTURE: InlineFile = { prefix: "viewonce", extension: "jpg" };

function parseFile(text: string): Marked | null {
  const [, content] = /^\[file:(.*)\]$/s.exec(text) ?? [];
  if (content === undefined) return null;
  const refAt = content.indexOf(":blob:");
  const [name = ""] = refAt < 0 ? content.split(":") : [content.slice(0, refAt)];
  const ref = content.slice(refAt + 1);
  const isUsable = refAt >= 0 && isPeerMediaRef(ref);
  return { body: name, type: "file", ...(isUsable && { mediaUri: ref }) };
}

function parseSeveral(text: string): Marked | null {
  const several = parseMultiPayload(text);
  if (!several) return null;
  const { attachments, caption } = several;
  const type = attachments.length === 1 ? attachments[0]?.type : "image";
  return { body: captionIn(caption), type, attachments };
}

/** Where it can't be written the data themselves stay the reference. */
async function keepInline(dataUri: string, { prefix, extension }: InlineFile, name: string) {
  const path = `${files.cacheDirectory}${prefix}_${name}.${extension}`;
  try {
    await files.writeBytes(path, fromB64(dataUri.slice(dataUri.indexOf(",") + 1)));
    return path;
  } catch {
    return dataUri;
  }
}

/**
 * `fileName` names files that are written, so it must not be a peer's choice. A marker whose media
 * a peer may not name is shown as the text that it is.
 */
export async function resolveReceivedText(text: string, fileName: string): Promise<ResolvedText> {
  const marked =
    parseAudio(text) ??
    parseSeveral(text) ??
    parsePictureOrVideo(text) ??
    parseViewOnceAudio(text) ??
    parseViewOnce(text) ??
    parseFile(text);
  if (!marked) return { body: receivedText(text) };
  const { media, ...resolved } = marked;
  if (!media) return resolved;
  if (!isPeerMediaRef(media.ref)) return { body: text };
  const isInline = media.ref.startsWith("data:");
  const mediaUri = isInline ? await keepInline(media.ref, media.file, fileName) : media.ref;
  return { ...resolved, mediaUri };
}

/** The blobs that a stored message refers to. */
export const blobsOf = ({ mediaUri, attachments }: ResolvedText): string[] =>
  [mediaUri, ...(attachments ?? []).map(({ uri }) => uri)].filter(
    (ref): ref is string => ref?.startsWith("blob:") ?? false,
  );
