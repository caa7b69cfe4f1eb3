import type { FormerPlace } from "@/types/message";
import { isNumber, isRecord, isText, parseRecord } from "@/utils/json";

/** What travels inside the sessions of two peers, as JSON. */
export type PayloadType =
  | "direct_msg"
  | "location"
  | "view_once"
  | "typing"
  | "read_receipt"
  | "msg_delete"
  | "sender_key_dist"
  | "call_signal"
  | "profile_update"
  | "group_msg"
  | "self_copy";

/** Goes with a payload, so that the peer sees who wrote without another message. */
export interface AvatarFields {
  /** Null: no change, unless it is cleared. */
  senderImage: string | null;
  /** The own photo isn't for this peer. */
  senderImageCleared?: true;
}

/** Goes with a profile, to a peer in whose session something couldn't be read. */
export interface RepeatRequest {
  /** When the first of it was sent, by the relays' time: all since then may have been missed. */
  missedSince?: number;
  /** The same by chat, where texts are missing. The ids are those at the peer. */
  missedIn?: Readonly<Record<string, number>>;
  /** Nothing can be read there. */
  sessionReset?: boolean;
}

const isTimeByChat = (value: unknown): value is Record<string, number> =>
  isRecord(value) && Object.values(value).every(isNumber);

export const parseRepeatRequest = ({
  missedSince,
  missedIn,
  sessionReset,
}: Record<string, unknown>): RepeatRequest => ({
  ...(isNumber(missedSince) && { missedSince }),
  ...(isTimeByChat(missedIn) && { missedIn }),
  ...(sessionReset === true && { sessionReset }),
});

/** What `sendMessage` sends, the members in this order. */
export interface MessagePayload extends Partial<AvatarFields> {
  type: PayloadType;
  /** A message's body, or the data of another type. */
  text: string;
  senderName: string;
  senderColor: string;
  senderStatus?: string;
  replyToId?: string;
  /** Our text before it in that chat. Whoever lacks that one asks for it. */
  after?: string;
  formerPlace?: FormerPlace;
  /** Epoch ms. */
  expiresAt?: number | null;
}

/** Nothing that the recipient's phone should wake its user for. */
const SILENT_TYPES: ReadonlySet<string> = new Set<PayloadType>([
  "typing",
  "read_receipt",
  "msg_delete",
  "sender_key_dist",
  "profile_update",
]);

const TEXT_TYPES: ReadonlySet<string> = new Set<PayloadType>([
  "direct_msg",
  "location",
  "view_once",
]);

/** The peer shows it in the chat. */
export const isTextType = (type: PayloadType): boolean => TEXT_TYPES.has(type);

export const isSilentType = (type: unknown): boolean => isText(type) && SILENT_TYPES.has(type);

/** Of our own payloads, which begin with their type. */
const hasType = (payload: string, type: PayloadType): boolean =>
  payload.startsWith(`{"type":"${type}"`);

export const isProfileUpdate = (payload: string): boolean => hasType(payload, "profile_update");

export const isCallSignal = (payload: string): boolean => hasType(payload, "call_signal");

export const isGroupMessage = (payload: string): boolean => hasType(payload, "group_msg");

export const isDeletion = (payload: string): boolean => hasType(payload, "msg_delete");

/** `expiresAt`: in relay time. */
export function withExpiry(payload: string, expiresAt: number): string {
  const fields = parseRecord(payload);
  return fields ? JSON.stringify({ ...fields, expiresAt }) : payload;
}

/** For a payload whose sender didn't choose a hint. Votes, and what only steers a group, are silent. */
export function silentWakeHintFor(payload: string): "silent" | undefined {
  const { type, body } = parseRecord(payload) ?? {};
  const steersGroup = type === "group_msg" && isText(body) && /^\[(group|vote):/.test(body);
  return isSilentType(type) || steersGroup ? "silent" : undefined;
}
