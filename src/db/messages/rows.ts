import { hasExpiredSql } from "@/net/expiryClock";
import type { SqliteConnection, SqlRow } from "@/platform/sqlite/types";
import type { Message, MessageAttachment } from "@/types/message";
import { isRecord, isText, parseJson, parseList } from "@/utils/json";
import { toAbsoluteMediaUri, toRelativeMediaPath } from "@/utils/mediaPaths";
import { decryptSecretOrNull, encryptBody } from "../fieldEnvelope";
import { flag } from "../rows";
import { IS_CLEARED } from "./clearedChats";
import { parseDeliveryStatus } from "./deliveryStatus";

/** Between a row of `messages` and a `Message`. Bodies and media references are sealed. */

export type MessageRow = {
  id: string;
  chat_id: string;
  direction: Message["direction"];
  body: string;
  created_at: number;
  type: string | null;
  media_uri: string | null;
  reply_to_id: string | null;
  reactions: string | null;
  starred: number;
  deleted: number;
  pinned: number;
  delivery_status: string | null;
  expires_at: number | null;
  lifetime_ms: number | null;
  sent_at: number | null;
  written_at: number | null;
  attachments: string | null;
  sender_id: string | null;
};

/** The place of a message among the others. Every `Message` is one. */
export type MessageKey = Pick<Message, "createdAt" | "id">;

export const AFTER_NEWEST: MessageKey = { createdAt: Number.MAX_SAFE_INTEGER, id: "" };

/** Of messages with the same time the one that was stored later is the newer one. */
export const NEWEST_FIRST = "created_at DESC, rowid DESC";

/**
 * With the values of a `MessageKey`. Beside a message that has gone meanwhile, all others of its
 * time count: some may come twice, but none is left out.
 */
const besideKey = (sign: "<" | ">", otherwise: number): string =>
  `(created_at, rowid) ${sign}
   (?, coalesce((SELECT rowid FROM messages WHERE id = ?), ${otherwise}))`;
export const IS_OLDER = besideKey("<", Number.MAX_SAFE_INTEGER);
export const IS_NEWER = besideKey(">", Number.MIN_SAFE_INTEGER);

/** What has expired or been cleared isn't deleted at once. */
export const isShown = (): string =>
  `(expires_at IS NULL OR NOT ${hasExpiredSql()}) AND NOT ${IS_CLEARED}`;

/** Of an own message: another identity may have had the profile before, whose ID then stands there. */
export const IS_OF_IDENTITY = "(sender_id IS NULL OR sender_id IN (SELECT orvel_id FROM identity))";

export const readMessageRows = (
  db: SqliteConnection,
  rest: string,
  values: readonly (string | number)[] = [],
): Promise<MessageRow[]> => db.all<MessageRow>(`SELECT * FROM messages WHERE ${rest}`, values);

/** A body that can't be opened counts as empty. */
export const openMessageBody = async (sealed: string): Promise<string> =>
  (await decryptSecretOrNull(sealed)) ?? "";

export const sealMediaUri = async (uri: string | null | undefined): Promise<string | null> =>
  uri ? encryptBody(toRelativeMediaPath(uri)) : null;

const isAttachment = (value: unknown): value is MessageAttachment =>
  isRecord(value) && isText(value.type) && isText(value.uri);

export const parseAttachments = (json: string | null): MessageAttachment[] | null =>
  parseList(json, isAttachment);

/** Without those that are no lists of people. */
export function reactionsOf(value: unknown): Message["reactions"] {
  if (!isRecord(value)) return undefined;
  const isWhole = (one: [string, unknown]): one is [string, string[]] =>
    Array.isArray(one[1]) && one[1].every(isText);
  return Object.fromEntries(Object.entries(value).filter(isWhole));
}

export async function toMessage(row: MessageRow): Promise<Message> {
  return {
    id: row.id,
    chatId: row.chat_id,
    direction: row.direction,
    body: await openMessageBody(row.body),
    createdAt: row.created_at,
    type: row.type ?? "text",
    mediaUri: toAbsoluteMediaUri(await decryptSecretOrNull(row.media_uri)) || null,
    replyToId: row.reply_to_id,
    reactions: reactionsOf(parseJson(row.reactions)),
    starred: row.starred === 1,
    deleted: row.deleted === 1,
    pinned: row.pinned === 1,
    deliveryStatus: parseDeliveryStatus(row.delivery_status) ?? "sent",
    expiresAt: row.expires_at,
    lifetimeMs: row.lifetime_ms,
    attachments: parseAttachments(row.attachments),
    senderId: row.sender_id,
  };
}

export const toMessages = (rows: readonly MessageRow[]): Promise<Message[]> =>
  Promise.all(rows.map(toMessage));

export async function toMessageRow(message: Message): Promise<SqlRow> {
  return {
    id: message.id,
    chat_id: message.chatId,
    direction: message.direction,
    body: await encryptBody(message.body),
    created_at: message.createdAt,
    type: message.type ?? "text",
    media_uri: await sealMediaUri(message.mediaUri),
    reply_to_id: message.replyToId ?? null,
    reactions: message.reactions ? JSON.stringify(message.reactions) : null,
    starred: flag(message.starred),
    deleted: flag(message.deleted),
    pinned: flag(message.pinned),
    delivery_status: message.deliveryStatus ?? "sent",
    expires_at: message.expiresAt ?? null,
    lifetime_ms: message.lifetimeMs ?? null,
    attachments: message.attachments ? JSON.stringify(message.attachments) : null,
    sender_id: message.senderId ?? null,
  };
}
