import type { DeliveryStatus, Message, MessageAttachment } from "@/types/message";
import type { NewJob } from "@/types/queue";
import { inTransaction } from "./connection/transaction";
import { withDb } from "./core";
import { encryptBody } from "./fieldEnvelope";
import { advanceDelivery } from "./messages/deliveryStatus";
import { mediaOfMessages, wipeMediaFiles } from "./messages/media";
import { noteMediaUses, noteStoredMedia, unusedMedia } from "./messages/mediaUses";
import {
  readMessageRows,
  sealMediaUri,
  toMessage,
  toMessageRow,
  toMessages,
} from "./messages/rows";
import { writeOutboxJob } from "./outbox";
import { flag, replaceRow } from "./rows";

/** Single messages. Pages and previews: `messagePages.ts`; the search: `messageSearch.ts`. */

/**
 * Replaces the message of the same id, and stores the job that sends it: both or neither. For
 * received ones: `insertReceivedMessage`.
 */
export const saveMessage = (message: Message, job?: NewJob): Promise<void> =>
  withDb(async (db) => {
    const row = await toMessageRow(message);
    await inTransaction(db, async () => {
      await replaceRow(db, "messages", row);
      await noteMediaUses(db, message);
      if (job) await writeOutboxJob(db, job);
    });
  });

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

/** Of these messages those that were written to that chat. Answers the ids of the ones that changed. */
export const markReadByPeer = (chatId: string, ids: readonly string[]): Promise<string[]> =>
  withDb(async (db) => {
    const rows = await db.all<{ id: string }>(
      `UPDATE messages SET delivery_status = 'read'
       WHERE id IN (SELECT value FROM json_each(?))
       AND chat_id = ? AND direction = 'out' AND delivery_status <> 'read' RETURNING id`,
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
  withDb((db) => advanceDelivery(db, id, status));

const updateMedia = (
  id: string,
  column: "media_uri" | "attachments",
  makeValue: () => string | Promise<string | null>,
): Promise<void> =>
  withDb(async (db) => {
    const value = await makeValue();
    await inTransaction(db, async () => {
      await db.run(`UPDATE messages SET ${column} = ? WHERE id = ?`, [value, id]);
      await noteStoredMedia(db, id);
    });
  });

export const updateMessageAttachments = (
  id: string,
  attachments: readonly MessageAttachment[],
): Promise<void> => updateMedia(id, "attachments", () => JSON.stringify(attachments));

export const updateMessageMediaUri = (id: string, uri: string): Promise<void> =>
  updateMedia(id, "media_uri", () => sealMediaUri(uri));

/** For media that a message has shown until now. Other messages keep theirs. */
export const wipeUnusedMedia = async (references: readonly string[]): Promise<void> =>
  wipeMediaFiles(await withDb((db) => unusedMedia(db, references)));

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
    return { changed: changes > 0, media: await unusedMedia(db, media) };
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
