/*
 * Decides which form a message is drawn in and takes out the values that form needs. `bubbleKind`
 * goes by the message's own fields and a few special texts first; only what is left over, if it
 * begins with a bracket, goes to `markerKind`, which picks a reader by tag. A reader that returns
 * null makes the body an ordinary text again. `sendStateOf` is separate and tells what to show for
 * an own message that is still here.
 */
import { isBetweenTwo } from "@/socket/bodyMarkers";
import { isGroupId } from "@/store/groups/ids";
import { isViewOnce, MARKER_TAGS, type OfEachMarker } from "@/types/markers";
import type { Message, MessageAttachment } from "@/types/message";
import { type ParsedLocation, parseLocationMessage } from "./locationText";
import { plainLabel } from "./plainLabel";

/** Which of its forms a message is drawn in. */
export type BubbleKind =
  | { kind: "deleted" | "video" | "audio" | "file" | "viewOnce" | "image" | "text" }
  | { kind: "location"; place: ParsedLocation }
  | { kind: "attachments"; attachments: readonly MessageAttachment[] }
  | { kind: "viewOnceAudio"; durationS: number }
  | { kind: "call"; status: string; media: string; duration: string }
  | { kind: "groupInvite"; groupId: string }
  | { kind: "joinRequest"; groupId: string; groupName: string }
  | { kind: "contact"; name: string; id: string }
  | { kind: "sticker"; key: string }
  | { kind: "oldGif" };

/** Longer ones are texts that happen to begin with a bracket. */
const MAX_MARKER_LENGTH = 2_000;

/** "[tag:a:b]" without its brackets and tag; null for a text that isn't one. */
function contentOf(body: string, tag: string): string | null {
  const start = `[${tag}:`;
  return body.startsWith(start) && body.endsWith("]") ? body.slice(start.length, -1) : null;
}

/**
 * The order is the rule: the first match wins. A deleted message shows nothing of its old body,
 * and a location text beats the media fields beside it.
 */
export function bubbleKind(message: Message): BubbleKind {
  const { body, type, mediaUri, attachments, chatId } = message;
  // In a group, a marker that only has meaning between two people is taken as words somebody
  // typed.
  const isTyped = isGroupId(chatId) && isBetweenTwo(body);
  if (message.deleted) return { kind: "deleted" };
  const place = parseLocationMessage(body);
  if (place) return { kind: "location", place };
  if (attachments?.length) return { kind: "attachments", attachments };
  if (type === "video") return { kind: "video" };
  if (type === "audio" && mediaUri) return { kind: "audio" };
  if (type === "file") return { kind: "file" };
  // The prefix is 16 characters long, so "[viewonce:audio:5s]" leaves "5s]" and gives 5. Without
  // digits the duration is 0.
  if (!isTyped && body.startsWith("[viewonce:audio:")) {
    return { kind: "viewOnceAudio", durationS: Number(/^\d+/.exec(body.slice(16))?.[0] ?? 0) };
  }
  if (!isTyped && isViewOnce({ body })) return { kind: "viewOnce" };
  // Has to follow the view-once check, or such a picture would be drawn openly in the chat.
  if (type === "image" && mediaUri) return { kind: "image" };
  const isMarker = !isTyped && body.startsWith("[") && body.length <= MAX_MARKER_LENGTH;
  return isMarker ? markerKind(body) : { kind: "text" };
}

type Reader = (body: string) => BubbleKind | null;

function readCall(body: string): BubbleKind {
  // Parts that are left out get defaults: "[call:missed]" reads as a missed audio call of "0s".
  const [, status = "missed", media = "audio", duration = "0s"] = body.slice(1, -1).split(":");
  return { kind: "call", status, media, duration };
}

function readJoinRequest(body: string): BubbleKind | null {
  // The id ends at the first colon and the rest is the name, so "a:b:c" gives the id "a" and the
  // name "b:c".
  const [id, ...name] = contentOf(body, "join_request")?.split(":") ?? [];
  return id === undefined
    ? null
    : { kind: "joinRequest", groupId: id, groupName: plainLabel(name.join(":")) };
}

function readContact(body: string): BubbleKind | null {
  // The greedy first group runs to the last colon, and the end anchor refuses a card with words
  // after it.
  const [, name, id] = /^\[contact:(.+):([^:\]]+)\]$/s.exec(body) ?? []; // a name can have colons
  return name && id ? { kind: "contact", name: plainLabel(name), id } : null;
}

/** Those without a reader are drawn by the type of their message, or as the words that they are. */
const READERS: OfEachMarker<Reader | null> = {
  image: null,
  video: null,
  audio: null,
  file: null,
  multi: null,
  viewonce: null,
  gif: (body) => (contentOf(body, "gif") ? { kind: "oldGif" } : null),
  sticker: (body) => {
    const [, key] = /^\[sticker:(vault_\w+)\]$/.exec(body) ?? [];
    return key ? { kind: "sticker", key } : null;
  },
  location: null,
  contact: readContact,
  poll: null,
  post: null,
  call: readCall,
  group_invite: (body) => {
    const groupId = contentOf(body, "group_invite");
    return groupId === null ? null : { kind: "groupInvite", groupId };
  },
  join_request: readJoinRequest,
};

function markerKind(body: string): BubbleKind {
  // The colon is part of the comparison, so a tag can't match a longer one that begins alike.
  const tag = MARKER_TAGS.find((one) => body.startsWith(`[${one}:`));
  return (tag && READERS[tag]?.(body)) || { kind: "text" };
}

export type SendState = "failed" | "sending" | "queued";

/** Of an own message that hasn't gone out; null for all others. */
export function sendStateOf(
  { direction, deliveryStatus }: Pick<Message, "direction" | "deliveryStatus">,
  online: boolean,
): SendState | null {
  if (direction === "in") return null;
  if (deliveryStatus === "failed") return "failed";
  if (deliveryStatus !== "pending") return null;
  // Pending is the only state that depends on the connection; a failed message stays failed
  // offline too.
  return online ? "sending" : "queued";
}
