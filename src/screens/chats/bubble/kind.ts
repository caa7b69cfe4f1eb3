import { isBetweenTwo } from "@/socket/bodyMarkers";
import { isGroupId } from "@/store/groups/ids";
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

export function bubbleKind(message: Message): BubbleKind {
  const { body, type, mediaUri, attachments, chatId } = message;
  const isTyped = isGroupId(chatId) && isBetweenTwo(body);
  if (message.deleted) return { kind: "deleted" };
  const place = parseLocationMessage(body);
  if (place) return { kind: "location", place };
  if (attachments?.length) return { kind: "attachments", attachments };
  if (type === "video") return { kind: "video" };
  if (type === "audio" && mediaUri) return { kind: "audio" };
  if (type === "file") return { kind: "file" };
  if (!isTyped && body.startsWith("[viewonce:audio:")) {
    return { kind: "viewOnceAudio", durationS: Number(/^\d+/.exec(body.slice(16))?.[0] ?? 0) };
  }
  if (!isTyped && /^\[viewonce[\]:]/.test(body)) return { kind: "viewOnce" };
  if (type === "image" && mediaUri) return { kind: "image" };
  const isMarker = !isTyped && body.startsWith("[") && body.length <= MAX_MARKER_LENGTH;
  return isMarker ? markerKind(body) : { kind: "text" };
}

function markerKind(body: string): BubbleKind {
  if (body.startsWith("[call:")) {
    const [, status = "missed", media = "audio", duration = "0s"] = body.slice(1, -1).split(":");
    return { kind: "call", status, media, duration };
  }
  const groupId = contentOf(body, "group_invite");
  if (groupId !== null) return { kind: "groupInvite", groupId };
  const request = contentOf(body, "join_request");
  if (request !== null) {
    const [id = "", ...name] = request.split(":");
    return { kind: "joinRequest", groupId: id, groupName: plainLabel(name.join(":")) };
  }
  const [, name, id] = /^\[contact:([^:]+):([^\]]+)\]$/.exec(body) ?? [];
  if (name && id) return { kind: "contact", name: plainLabel(name), id };
  const [, key] = /^\[sticker:(vault_\w+)\]$/.exec(body) ?? [];
  if (key) return { kind: "sticker", key };
  return contentOf(body, "gif") ? { kind: "oldGif" } : { kind: "text" };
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
  return online ? "sending" : "queued";
}
