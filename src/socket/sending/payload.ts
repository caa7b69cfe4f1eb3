import type { FormerPlace } from "@/types/message";
import { isNumber, isRecord, isText, parseRecord } from "@/utils/json";

/** "text": the peer shows it in the chat. */
type Trait = "text" | "wakes_nobody" | "no_self_copy";

/** What travels inside the sessions of two peers, as JSON. */
const PAYLOAD_TYPES = {
  direct_msg: ["text"],
  location: ["text"],
  view_once: ["text"],
  typing: ["wakes_nobody", "no_self_copy"],
  read_receipt: ["wakes_nobody", "no_self_copy"],
  msg_delete: ["wakes_nobody", "no_self_copy"],
  sender_key_dist: ["wakes_nobody", "no_self_copy"],
  call_signal: ["no_self_copy"],
  profile_update: ["wakes_nobody"],
  group_msg: [],
  self_copy: [],
} as const satisfies Record<string, readonly Trait[]>;
export type PayloadType = keyof typeof PAYLOAD_TYPES;

const TRAITS = new Map<unknown, readonly Trait[]>(Object.entries(PAYLOAD_TYPES));
const has = (type: unknown, trait: Trait): boolean => TRAITS.get(type)?.includes(trait) ?? false;

export const isPayloadType = (type: unknown): type is PayloadType => TRAITS.has(type);
export const isTextType = (type: PayloadType): boolean => has(type, "text");
export const isSilentType = (type: unknown): boolean => has(type, "wakes_nobody");
/** Whether the user's other devices never get it. */
export const hasNoSelfCopy = (type: unknown): boolean => has(type, "no_self_copy");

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

/** Of our own payloads, which begin with their type. */
const hasType = (payload: string, type: PayloadType): boolean =>
  payload.startsWith(`{"type":"${type}"`);

export const isProfileUpdate = (payload: string): boolean => hasType(payload, "profile_update");

export const isCallSignal = (payload: string): boolean => hasType(payload, "call_signal");

export const isGroupMessage = (payload: string): boolean => hasType(payload, "group_msg");

export const isDeletion = (payload: string): boolean => hasType(payload, "msg_delete");

export const isReadReceipt = (payload: string): boolean => hasType(payload, "read_receipt");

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
