import type { DeliveryStatus, Message, MessageAttachment } from "@/types/message";
import { withDb } from "./core";
import { nextDeliveryStatus, parseDeliveryStatus } from "./deliveryStatus";
import { encryptBody } from "./fieldEnvelope";
import { mediaOfMessages, wipeMediaFiles } from "./messageMedia";
import { readMessageRows, sealMediaUri, toMessage, toMessageRow, toMessages } from "./messageRows";
import { flag, replaceRow } from "./rows";

/** Single messages. Pages and previews: `messagePages.ts`; the search: `messageSearch.ts`. */

/** Replaces the message of the same id. For received ones: `insertReceivedMessage`. */
export const saveMessage = (message: Message): Promise<void> =>
  withDb(async (db) => replaceRow(db, "messages", await toMessageRow(message)));

export const getMessage = (id: string): Promise<Message | null> =>
  withDb(async (db) => {
    const [row] = await readMessageRows(db, "id = ?", [id]);
    return row ? toMessage(row) : null;
  });

/** Every message of the chat, oldest first: for short chats only, see `loadMessagePage`. */
export const loadMessagesByChat = (chatId: string): Promise<Message[]> =>
  withDb(async (db) =>
    toMessages(await readMessageRows(db, "chat_id = ? ORDER BY created_at, rowid", [chatId])),
  );

/** Those of the named messages that were written to the chat here, and that nobody has read yet. */
export const findUnreadByPeer = (chatId: string, ids: readonly string[]): Promise<string[]> =>
  withDb(async (db) => {
    const rows = await db.all<{ id: string }>(
      `SELECT id FROM messages WHERE id IN (SELECT value FROM json_each(?))
       AND chat_id = ? AND direction = 'out' AND delivery_status <> 'read'`,
      [JSON.stringify(ids), chatId],
    );
    return rows.map(({ id }) => id);
  });

/** Outgoing messages that still wait, older than `before`, with no job left that would send them. */
export const findOrphanedPendingMessages = (
  before: number,
): Promise<{ id: string; chatId: string }[]> =>
  withDb((db) =>
    db.all<{ id: string; chatId: string }>(
      `SELECT id, chat_id AS chatId FROM messages
       WHERE delivery_status = 'pending' AND direction = 'out' AND created_at < ?
       AND id NOT IN (SELECT msg_id FROM outbox)
       AND id NOT IN (SELECT bubble_id FROM outbox WHERE bubble_id IS NOT NULL)`,
      [before],
    ),
  );

const updateColumn = (id: string, column: string, value: string | number | null): Promise<void> =>
  withDb(async (db) => {
    await db.run(`UPDATE messages SET ${column} = ? WHERE id = ?`, [value, id]);
  });

/** Writes the status as it is given; `advanceMessageDelivery` keeps to the order. */
export const updateMessageDelivery = (id: string, status: DeliveryStatus): Promise<void> =>
  updateColumn(id, "delivery_status", status);

export const advanceMessageDelivery = (id: string, status: DeliveryStatus): Promise<void> =>
  withDb(async (db) => {
    const row = await db.first<{ delivery_status: string | null }>(
      "SELECT delivery_status FROM messages WHERE id = ?",
      [id],
    );
    if (!row) return;
    const current = parseDeliveryStatus(row.delivery_status) ?? "sent";
    const next = nextDeliveryStatus(current, status);
    if (next !== current) {
      await db.run("UPDATE messages SET delivery_status = ? WHERE id = ?", [next, id]);
    }
  });

export const updateMessageAttachments = (
  id: string,
  attachments: readonly MessageAttachment[],
): Promise<void> => updateColumn(id, "attachments", JSON.stringify(attachments));

export const updateMessageMediaUri = async (id: string, uri: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE messages SET media_uri = ? WHERE id = ?", [await sealMediaUri(uri), id]);
  });

export const setMessagePinned = (id: string, pinned: boolean): Promise<void> =>
  updateColumn(id, "pinned", flag(pinned));

export const setMessageStarred = (id: string, starred: boolean): Promise<void> =>
  updateColumn(id, "starred", flag(starred));

export const setMessageReactions = (
  id: string,
  reactions: Record<string, string[]>,
): Promise<void> => updateColumn(id, "reactions", JSON.stringify(reactions));

/** The row stays and shows where the message was; its text and media go. */
async function emptyMessage(condition: string, values: readonly string[]): Promise<boolean> {
  const { changed, media } = await withDb(async (db) => {
    const media = await mediaOfMessages(db, condition, values);
    const { changes } = await db.run(
      `UPDATE messages SET deleted = 1, body = ?, media_uri = NULL, attachments = NULL
       WHERE ${condition}`,
      [await encryptBody(""), ...values],
    );
    return { changed: changes > 0, media };
  });
  if (changed) await wipeMediaFiles(media);
  return changed;
}

export const setMessageDeleted = async (id: string): Promise<void> => {
  await emptyMessage("id = ?", [id]);
};

/** As its author asks for. False when the chat has no such message of that sender. */
export const setRemoteMessageDeleted = (
  id: string,
  chatId: string,
  senderId: string,
): Promise<boolean> =>
  emptyMessage("id = ? AND chat_id = ? AND sender_id = ? AND direction = 'in'", [
    id,
    chatId,
    senderId,
  ]);
