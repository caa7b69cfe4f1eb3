import { type MailboxList, parseMailboxList } from "@/net/mailboxList";
import type { FormerPlace } from "@/types/message";
import { isNumber, isRecord, isText, parseList, parseRecord } from "@/utils/json";
import { oneLine } from "@/utils/oneLine";
import {
  type AvatarFields,
  isPayloadType,
  type PayloadType,
  parseRepeatRequest,
  type RepeatRequest,
} from "../sending/payload";

/** What a peer tells of itself in every payload. */
export interface SenderProfile {
  /** Those whom the peer has blocked only hear that its photo is gone. */
  senderName?: string;
  senderColor?: string;
  senderStatus?: string;
  avatar: Partial<AvatarFields>;
}

export interface ProfileUpdate {
  type: "profile_update";
  deliveryToken?: string;
  mailboxRoot?: string;
  /** Null: the app is an older one, and knows no lists. */
  mailboxes: MailboxList | null;
  /** Undefined: not told. Null: the official relay. */
  mailboxRelay?: unknown;
  caps?: unknown;
  request: RepeatRequest;
}

export interface ReceivedMessage {
  type: "message";
  /** As it is stored; a marker in the text may tell a better one. */
  messageType: string;
  text: string;
  replyToId: string | null;
  expiresAt: number | null;
  formerPlace: FormerPlace | null;
  /** The id of its writer's text before it. */
  after: string | null;
}

/** A peer's plaintext, read once. `profile`: null where it tells nothing. */
export type ReceivedPayload = Content & { profile: SenderProfile | null };

export type Content =
  | ReceivedMessage
  | ProfileUpdate
  | { type: "msg_delete"; messageId: string; groupId: string | null }
  | { type: "read_receipt"; messageIds: string[] }
  | { type: "typing"; isTyping: boolean }
  | { type: "sender_key_dist"; groupId: string; ciphertextB64: string; nonceB64: string }
  | { type: "call_signal"; text: string; expiresAt: number | null }
  | { type: "group_msg"; fields: Record<string, unknown> }
  /** Of a known type, but not as that type has to be. */
  | { type: "malformed" };

type Fields = Record<string, unknown>;

/** Several times what the app lets its users write; a longer text would hold up every list. */
const MAX_LINE_LENGTH = 200;
const MAX_COLOR_LENGTH = 32;
/** Ten times a photo as the app makes it. All contacts' photos are held in memory. */
const MAX_PHOTO_LENGTH = 400_000;

/** Own messages have such ids, and receipts and deletions name them. */
const MESSAGE_ID = /^[A-Za-z0-9_-]{1,64}$/;
export const isMessageId = (value: unknown): value is string =>
  isText(value) && MESSAGE_ID.test(value);

const MALFORMED = { type: "malformed" } as const;
const numberOrNull = (value: unknown): number | null => (isNumber(value) ? value : null);
const isFilled = (value: unknown): value is string => isText(value) && value !== "";

const within = (value: unknown, maxLength: number): string | undefined =>
  isText(value) && value.length <= maxLength ? value : undefined;

export const lineOf = (value: unknown): string | undefined =>
  isText(value) ? oneLine(value.slice(0, MAX_LINE_LENGTH)) : undefined;

function profileOf(fields: Fields): SenderProfile | null {
  const { senderName, senderColor, senderStatus, senderImage, senderImageCleared } = fields;
  const name = lineOf(senderName);
  if (!name && senderImageCleared !== true) return null;
  return {
    senderName: name || undefined,
    senderColor: within(senderColor, MAX_COLOR_LENGTH),
    senderStatus: lineOf(senderStatus),
    avatar: {
      senderImage: within(senderImage, MAX_PHOTO_LENGTH) ?? null,
      ...(senderImageCleared === true && { senderImageCleared }),
    },
  };
}

export const parseAfter = (value: unknown): string | null => (isMessageId(value) ? value : null);

export function parseFormerPlace(value: unknown): FormerPlace | null {
  if (!isRecord(value) || !isNumber(value.writtenAt)) return null;
  const { writtenAt, after, afterWrittenAt } = value;
  return {
    writtenAt,
    after: parseAfter(after),
    ...(isNumber(afterWrittenAt) && { afterWrittenAt }),
  };
}

const messageOf = (messageType: string, text: string, fields: Fields = {}): ReceivedMessage => ({
  type: "message",
  messageType,
  text,
  replyToId: within(fields.replyToId, MAX_LINE_LENGTH) ?? null,
  expiresAt: numberOrNull(fields.expiresAt),
  formerPlace: parseFormerPlace(fields.formerPlace),
  after: parseAfter(fields.after),
});

function parseSenderKey(text: unknown): Content {
  const { groupId, ciphertextB64, nonceB64 } = (isText(text) && parseRecord(text)) || {};
  if (!isText(groupId) || !isText(ciphertextB64) || !isText(nonceB64)) return MALFORMED;
  return { type: "sender_key_dist", groupId, ciphertextB64, nonceB64 };
}

function parseTyping(text: unknown): Content {
  const fields = isText(text) ? parseRecord(text) : null;
  return fields ? { type: "typing", isTyping: fields.isTyping === true } : MALFORMED;
}

function parseKnown(type: PayloadType, fields: Fields): Content {
  const { text } = fields;
  switch (type) {
    case "direct_msg":
    case "location":
    case "view_once":
      return isText(text) ? messageOf(type, text, fields) : MALFORMED;
    case "profile_update":
      return {
        type,
        deliveryToken: within(fields.deliveryToken, MAX_LINE_LENGTH) || undefined,
        mailboxRoot: isFilled(fields.mailboxRoot) ? fields.mailboxRoot : undefined,
        mailboxes: parseMailboxList(fields.mailboxes),
        mailboxRelay: fields.mailboxRelay,
        caps: fields.caps,
        request: parseRepeatRequest(fields),
      };
    case "msg_delete": {
      const groupId = isFilled(fields.groupId) ? fields.groupId : null;
      return isMessageId(text) ? { type, messageId: text, groupId } : MALFORMED;
    }
    case "read_receipt": {
      const messageIds = isText(text) ? parseList(text, isFilled) : null;
      return messageIds ? { type, messageIds } : MALFORMED;
    }
    case "typing":
      return parseTyping(text);
    case "sender_key_dist":
      return parseSenderKey(text);
    case "call_signal":
      return isText(text) ? { type, text, expiresAt: numberOrNull(fields.expiresAt) } : MALFORMED;
    case "group_msg":
      return { type, fields };
    case "self_copy":
      return MALFORMED; // only the user's own devices send these, in a session of their own
  }
}

/** Text that is no payload, and a payload of an unknown type, are messages as they stand. */
export function parseReceivedPayload(plaintext: string): ReceivedPayload {
  const fields = plaintext.startsWith("{") ? parseRecord(plaintext) : null;
  if (!fields) return { ...messageOf("text", plaintext), profile: null };
  const { type } = fields;
  const content = isPayloadType(type)
    ? parseKnown(type, fields)
    : messageOf(within(type, MAX_LINE_LENGTH) || "text", plaintext, fields);
  return { ...content, profile: profileOf(fields) };
}
