import { parseBlobUri } from "@/crypto/media/blobUri";
import { type OfEachMarker, tagsWith } from "@/types/markers";
import type { Message, MessageAttachment } from "@/types/message";
import { GUARD } from "@/utils/textGuard";

/**
 * Structure inside the one text of a message: a tag in brackets at its start, such as
 * "[image:<reference>]", followed in some cases by a caption.
 */

const MULTI = "[multi:";
const POST = "[post:";
const MAX_POST_FLAGS = 8;

/** A file name as it may stand in a marker: without the characters that would end it. */
const markerFileName = (name: string | null | undefined): string =>
  (name ?? "").replace(/[:[\]]/g, "") || "file";

/** A caption that begins like a marker would be read as one. */
const markerCaption = (caption: string): string =>
  caption.startsWith("[") ? GUARD + caption : caption;

/**
 * Whether a peer may name this as the media of its message: an encrypted blob or inline data, and
 * never a file of this phone or an address to fetch.
 */
export const isPeerMediaRef = (ref: string): boolean =>
  ref.startsWith("data:") || parseBlobUri(ref) !== null;

export function attachmentMarker({ type, uri, duration, fileName }: MessageAttachment): string {
  switch (type) {
    case "image":
      return `[image:${uri}]`;
    case "video":
      return `[video:${uri}]`;
    case "audio":
      return `[audio:${Math.round(duration ?? 0)}s:${uri}]`;
    case "file":
      return `[file:${markerFileName(fileName)}:${uri}]`;
    default:
      return "";
  }
}

export const buildMultiPayload = (
  attachments: readonly MessageAttachment[],
  caption: string,
): string =>
  `${MULTI}${attachments.length}]${attachments.map(attachmentMarker).join("")}${markerCaption(caption)}`;

/** The body of a message with several files whose user has written nothing: for the list of chats. */
export const namesOf = (attachments: readonly MessageAttachment[]): string =>
  attachments.map(({ fileName }) => fileName || "file").join(", ");

/** What the user has written to the attachments. */
export const captionOf = ({ body, attachments }: Pick<Message, "body" | "attachments">): string =>
  body === namesOf(attachments ?? []) ? "" : body;

function parseAttachment(marker: string): MessageAttachment | null {
  const kindEnd = marker.indexOf(":");
  const kind = marker.slice(0, kindEnd);
  const content = marker.slice(kindEnd + 1);
  if (kind === "image" || kind === "video") return { type: kind, uri: content };
  if (kind === "audio") {
    const uriAt = content.indexOf(":") + 1;
    if (uriAt === 0) return null;
    const duration = Number(/^\d*/.exec(content)?.[0]);
    return { type: kind, uri: content.slice(uriAt), duration };
  }
  if (kind === "file") {
    const nameEnd = content.indexOf(":blob:");
    if (nameEnd < 0) return null;
    return { type: kind, fileName: content.slice(0, nameEnd), uri: content.slice(nameEnd + 1) };
  }
  return null;
}

/** Reads a peer's message with several attachments; one without usable media is left out. */
export function parseMultiPayload(
  text: string,
): { attachments: MessageAttachment[]; caption: string } | null {
  const headEnd = text.indexOf("]");
  if (!text.startsWith(MULTI) || headEnd < 0) return null;
  const attachments: MessageAttachment[] = [];
  let at = headEnd + 1;
  while (text[at] === "[") {
    const end = text.indexOf("]", at);
    if (end < 0) break;
    const attachment = parseAttachment(text.slice(at + 1, end));
    if (attachment && isPeerMediaRef(attachment.uri)) attachments.push(attachment);
    at = end + 1;
  }
  return attachments.length > 0 ? { attachments, caption: text.slice(at) } : null;
}

/** What can be opened only once. It travels whole in its message, so that no relay keeps it. */
export type ViewOnceMedia =
  { kind: "image"; caption: string } | { kind: "video" } | { kind: "audio"; durationMs: number };

const secondsOf = (durationMs: number): string => `${Math.ceil(durationMs / 1000)}s`;

export function viewOnceWireText(media: ViewOnceMedia, dataB64: string): string {
  switch (media.kind) {
    case "image": {
      const caption = media.caption && `|${media.caption}`;
      return `[viewonce:data:image/jpeg;base64,${dataB64}${caption}]`;
    }
    case "video":
      return `[viewonce:data:video/mp4;base64,${dataB64}]`;
    case "audio":
      return `[viewonce:audio:${secondsOf(media.durationMs)}:data:audio/m4a;base64,${dataB64}]`;
  }
}

/** As the sender's own bubble is stored. */
export function viewOnceBubble(media: ViewOnceMedia): Required<Pick<Message, "type" | "body">> {
  switch (media.kind) {
    case "image": {
      const caption = media.caption && `\n${media.caption}`;
      return { type: "image", body: `[viewonce]${caption}` };
    }
    case "video":
      return { type: "view_once", body: "[viewonce:video]" };
    case "audio":
      return { type: "view_once", body: `[viewonce:audio:${secondsOf(media.durationMs)}]` };
  }
}

/** Reads a stored body, the sender's or the recipient's. */
export function parseViewOnceBody(body: string): { isVideo: boolean; caption: string } {
  const captionAt = body.indexOf("\n") + 1;
  return {
    isVideo: body.startsWith("[viewonce:video"),
    caption: captionAt === 0 ? "" : body.slice(captionAt),
  };
}

/** How an announcement in a group is shown. */
interface PostOptions {
  asGroup: boolean;
  pinned: boolean;
  silent: boolean;
  repliesOff: boolean;
}

export interface GroupPostFlags extends PostOptions {
  isPost: boolean;
  text: string;
}

export function buildGroupPostBody(text: string, flags: Partial<PostOptions>): string {
  const letters = [
    flags.asGroup && "g",
    flags.pinned && "p",
    flags.silent && "s",
    flags.repliesOff && "r",
  ];
  return `${POST}${letters.filter(Boolean).join("")}]${text}`;
}

export function parseGroupPostMarker(text: string): GroupPostFlags {
  const end = text.startsWith(POST) ? text.indexOf("]") : -1;
  const letters = text.slice(POST.length, end);
  const isPost = end >= 0 && letters.length <= MAX_POST_FLAGS && /^[a-z]*$/.test(letters);
  const has = (letter: string) => isPost && letters.includes(letter);
  return {
    isPost,
    asGroup: has("g"),
    pinned: has("p"),
    silent: has("s"),
    repliesOff: has("r"),
    text: isPost ? text.slice(end + 1) : text,
  };
}

export const pollBody = (poll: { question: string; options: readonly string[] }): string =>
  `[poll:${[poll.question, ...poll.options].join("|")}]`;

const FOUND: OfEachMarker<"everywhere" | "between_two"> = {
  image: "everywhere",
  video: "everywhere",
  audio: "everywhere",
  file: "everywhere",
  multi: "everywhere",
  viewonce: "between_two",
  gif: "everywhere",
  sticker: "everywhere",
  location: "everywhere",
  contact: "everywhere",
  poll: "everywhere",
  post: "everywhere",
  call: "between_two",
  group_invite: "between_two",
  join_request: "between_two",
};
const BETWEEN_TWO = new RegExp(`^\\[(?:${tagsWith(FOUND, "between_two")})[:\\]]`);

/** What there is only between two people. In a group somebody has typed it. */
export const isBetweenTwo = (body: string): boolean => BETWEEN_TWO.test(body);

/**
 * A user's text on its way to a group. One that begins like the app's own messages goes behind a blank:
 * it would be taken for one of them.
 */
export const toGroupText = (text: string): string =>
  /^\[(group|vote):/.test(text) ? ` ${text}` : text;

export const fromGroupText = (body: string): string =>
  /^ \[(group|vote):/.test(body) ? body.slice(1) : body;

/** Several times what a vote takes. Votes are kept in memory, and never shown. */
const MAX_VOTE_LENGTH = 500;

/** "[vote:<poll id>:<option>:<commitment>:<nonce>]" */
export function parseVote(
  body: string,
): { pollId: string; option: number; commitment: string } | null {
  if (body.length > MAX_VOTE_LENGTH) return null;
  const [, pollId, option] = /^\[vote:([^:]+):(\d+)(:.*)?\]$/s.exec(body) ?? [];
  if (!pollId) return null;
  const content = body.slice("[vote:".length, -1);
  const [, , commitment, nonce] = content.split(":");
  return {
    pollId,
    option: Number(option),
    commitment: commitment && nonce !== undefined ? commitment : `legacy:${content}`,
  };
}

export const isMediaMessage = (type: string | undefined): type is "image" | "video" | "audio" =>
  type === "image" || type === "video" || type === "audio";

/** The text that sends the media of a bubble once more. */
export function mediaWireText({
  type,
  body,
  mediaUri,
}: Pick<Message, "type" | "body" | "mediaUri">): string {
  if (!mediaUri || !isMediaMessage(type)) return body;
  if (type === "image") {
    const isPost = parseGroupPostMarker(body).isPost; // what somebody types never begins like one
    return `[image:${mediaUri}]${isPost ? body : markerCaption(body)}`;
  }
  if (type === "video") return `[video:${mediaUri}]`;
  const seconds = /^\[audio:(\d+)s/.exec(body)?.[1] ?? "0";
  return `[audio:${seconds}s:${mediaUri}]`;
}

export function mediaMimeFor(type: string | undefined, path: string): string {
  if (type === "image") return /\.gif$/i.test(path) ? "image/gif" : "image/jpeg";
  return type === "video" ? "video/mp4" : "audio/m4a";
}

export function mediaExtFor(type: string | undefined): string {
  if (type === "video") return "mp4";
  return type === "audio" ? "m4a" : "jpg";
}
