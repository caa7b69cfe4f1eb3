import { inRelayTime } from "@/net/relayClock";
import type { SqliteConnection, SqlRow } from "@/platform/sqlite/types";
import type { DeliveryStatus, Message, MessageAttachment } from "@/types/message";
import type { NewJob } from "@/types/queue";
import { mediaFileName } from "@/utils/mediaPaths";
import { ss } from "@/utils/secureStore";
import { dbEncKeySlot } from "@/utils/slots";
import { inTransaction } from "./connection/transaction";
import { getDbKey, withDb, withSlotDb } from "./core";
import { encryptBody } from "./fieldEnvelope";
import { IS_CLEARED } from "./messages/clearedChats";
import { wipeMediaFiles } from "./messages/deletion";
import { advanceDelivery } from "./messages/deliveryStatus";
import { showChats } from "./messages/hiddenChats";
import {
  fileNamesOf,
  mediaOfMessage,
  noteLeftMedia,
  noteMediaUses,
  noteStoredMedia,
  prepareMediaUses,
} from "./messages/mediaUses";
import { mediaOfProfile, shownByOtherProfiles } from "./messages/otherProfiles";
import { type PlaceInChat, timeInChat } from "./messages/placeInChat";
import {
  readMessageRows,
  sealMediaUri,
  toMessage,
  toMessageRow,
  toMessages,
} from "./messages/rows";
import { dropJobsOfMessage, type JobBatch, writeOutboxBatch, writeOutboxJob } from "./outbox";
import { flag, replaceRow } from "./rows";

/** Single messages. Pages: `messages/pages.ts`; the search: `messages/search.ts`. */

/**
 * Replaces the message of the same id, and stores what sends it: all of it or nothing. Gives it as it
 * is stored. For received ones: `insertReceivedMessage`.
 */
export const saveMessage = (
  message: Message,
  job?: NewJob | JobBatch,
  place: PlaceInChat = "own_time",
): Promise<Message> =>
  withDb(async (db) => {
    const row = await toMessageRow(message);
    return inTransaction(db, () => writeMessage(db, message, row, job, place));
  });

async function writeMessage(
  db: SqliteConnection,
  message: Message,
  row: SqlRow,
  job: NewJob | JobBatch | undefined,
  place: PlaceInChat,
): Promise<Message> {
  const createdAt = await timeInChat(db, message, place);
  await replaceRow(db, "messages", { ...row, created_at: createdAt });
  if (message.direction === "out") await noteWritten(db, message);
  await noteMediaUses(db, message);
  await showChats(db, [message.chatId]);
  if (job && "jobs" in job) await writeOutboxBatch(db, job);
  else if (job) await writeOutboxJob(db, job);
  return { ...message, createdAt };
}

/** When an own message was written, in relay time: the clock by which it stands may be put back later. */
async function noteWritten(db: SqliteConnection, { id, createdAt }: Message): Promise<void> {
  await db.run("UPDATE messages SET written_at = ? WHERE id = ? AND written_at IS NULL", [
    inRelayTime(createdAt),
    id,
  ]);
}

export interface MessageWithJob {
  message: Message;
  job: NewJob;
}

/** Each at the end of its chat, with what sends it: all of them or none. */
export const saveMessagesTogether = (messages: readonly MessageWithJob[]): Promise<Message[]> =>
  withDb(async (db) => {
    const sealed = await Promise.all(
      messages.map(async (each) => ({ ...each, row: await toMessageRow(each.message) })),
    );
    return inTransaction(db, async () => {
      const stored: Message[] = [];
      for (const { message, row, job } of sealed) {
        stored.push(await writeMessage(db, message, row, job, "end"));
      }
      return stored;
    });
  });

export const getMessage = (id: string): Promise<Message | null> =>
  withDb(async (db) => {
    const [row] = await readMessageRows(db, "id = ?", [id]);
    return row ? toMessage(row) : null;
  });

/** False: it was deleted, alone or with its chat. */
export const isInChat = (id: string): Promise<boolean> =>
  withDb(async (db) => {
    const kept = `SELECT 1 FROM messages WHERE id = ? AND deleted = 0 AND NOT ${IS_CLEARED}`;
    return (await db.first(kept, [id])) !== null;
  });

/** Every message of the chat, oldest first: for short chats only, see `loadMessagePage`. */
export const loadMessagesByChat = (chatId: string): Promise<Message[]> =>
  withDb(async (db) =>
    toMessages(
      await readMessageRows(db, `chat_id = ? AND NOT ${IS_CLEARED} ORDER BY created_at, rowid`, [
        chatId,
      ]),
    ),
  );

/** Of these messages those that were written to that chat. Answers the ids of the ones that changed. */
export const markReadByPeer = (chatId: string, ids: readonly string[]): Promise<string[]> =>
  withDb(async (db) => {
    const rows = await db.all<{ id: string }>(
      `UPDATE messages
       SET delivery_status = 'read', expires_at = coalesce(expires_at, ? + lifetime_ms)
       WHERE id IN (SELECT value FROM json_each(?))
       AND +chat_id = ? AND direction = 'out' AND delivery_status <> 'read' RETURNING id`,
      [Date.now(), JSON.stringify(ids), chatId],
    );
    return rows.map(({ id }) => id);
  });

/** Still on its way, with nothing left that would send it. */
const IS_ORPHANED = `delivery_status = 'pending' AND direction = 'out'
  AND id NOT IN (SELECT msg_id FROM outbox)
  AND id NOT IN (SELECT bubble_id FROM outbox WHERE bubble_id IS NOT NULL)`;

/** Those of a chat, oldest first. */
export const loadOrphanedOfChat = (chatId: string): Promise<Message[]> =>
  withDb(async (db) => {
    const where = `chat_id = ? AND deleted = 0 AND ${IS_ORPHANED} ORDER BY created_at, rowid`;
    return toMessages(await readMessageRows(db, where, [chatId]));
  });

/** Those older than `before`, oldest first. */
export const findOrphanedPendingMessages = (
  before: number,
): Promise<{ id: string; chatId: string }[]> =>
  withDb((db) =>
    db.all<{ id: string; chatId: string }>(
      `SELECT id, chat_id AS chatId FROM messages WHERE created_at < ? AND ${IS_ORPHANED}
       ORDER BY created_at, rowid`,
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

export const isMediaShown = (reference: string): Promise<boolean> =>
  withDb(async (db) => {
    const file = mediaFileName(reference);
    return (await db.first("SELECT 1 FROM media_uses WHERE file = ?", [file])) !== null;
  });

/** Those of the references that no message shows, whichever profile has it. */
export const findUnshownMedia = (references: readonly string[]): Promise<string[]> =>
  withDb(async (db) => {
    const names = fileNamesOf(references);
    const rows = await db.all<{ file: string }>(
      "SELECT file FROM media_uses WHERE file IN (SELECT value FROM json_each(?))",
      [JSON.stringify(names)],
    );
    const shown = new Set(rows.map(({ file }) => file));
    for (const name of await shownByOtherProfiles(names)) shown.add(name);
    return references.filter((reference) => !shown.has(mediaFileName(reference) ?? ""));
  });

/** Files that the message no longer shows go soon; so do these when it was deleted meanwhile. */
const updateMedia = (
  id: string,
  column: "media_uri" | "attachments",
  makeValue: () => string | Promise<string | null>,
  references: () => string[],
): Promise<void> =>
  withDb(async (db) => {
    const value = await makeValue();
    await inTransaction(db, async () => {
      const { changes } = await db.run(
        `UPDATE messages SET ${column} = ? WHERE id = ? AND deleted = 0`,
        [value, id],
      );
      if (changes > 0) await noteStoredMedia(db, id);
      else await noteLeftMedia(db, fileNamesOf(references()));
    });
  });

export const updateMessageAttachments = (
  id: string,
  attachments: readonly MessageAttachment[],
): Promise<void> =>
  updateMedia(
    id,
    "attachments",
    () => JSON.stringify(attachments),
    () => attachments.map(({ uri }) => uri),
  );

export const updateMessageMediaUri = (id: string, uri: string): Promise<void> =>
  updateMedia(
    id,
    "media_uri",
    () => sealMediaUri(uri),
    () => [uri],
  );

/** An older version may have opened it last, and noted less. */
async function bringMediaUsesUpToDate(slot: string): Promise<void> {
  if (!(await ss.get(dbEncKeySlot(slot)))) return; // or it would get a new database
  await withSlotDb(slot, async (db) => prepareMediaUses(db, await getDbKey(slot)));
}

/**
 * For a profile that is about to be deleted: the active one deletes its files, when nobody can look
 * at its messages any more.
 */
export async function takeOverMedia(slot: string): Promise<string[]> {
  await bringMediaUsesUpToDate(slot).catch(() => {});
  return withDb(async (db) => {
    const names = await mediaOfProfile(slot);
    await noteLeftMedia(db, names, Date.now());
    return names;
  });
}

/** Once that profile is gone: what no other one shows goes with the next expired messages. */
export const releaseMedia = (names: readonly string[]): Promise<void> =>
  withDb(async (db) => {
    await db.run(
      "UPDATE left_media SET tried_at = NULL WHERE file IN (SELECT value FROM json_each(?))",
      [JSON.stringify(names)],
    );
  });

export const setMessageLifetime = (id: string, lifetimeMs: number): Promise<void> =>
  updateColumn(id, "lifetime_ms", lifetimeMs);

export const setMessagePinned = (id: string, pinned: boolean): Promise<void> =>
  updateColumn(id, "pinned", flag(pinned));

export const setMessageStarred = (id: string, starred: boolean): Promise<void> =>
  updateColumn(id, "starred", flag(starred));

export const setMessageReactions = (
  id: string,
  reactions: Record<string, string[]>,
): Promise<void> => updateColumn(id, "reactions", JSON.stringify(reactions));

/** The row stays and shows where the message was; its text and media go. */
async function emptyMessage(id: string, condition: string, values: string[]): Promise<boolean> {
  const media = await withDb(async (db) => {
    const shown = await mediaOfMessage(db, id);
    const body = await encryptBody("");
    return inTransaction(db, async () => {
      const { changes } = await db.run(
        `UPDATE messages SET deleted = 1, body = ?, media_uri = NULL, attachments = NULL
         WHERE id = ? AND ${condition}`,
        [body, id, ...values],
      );
      if (changes === 0) return null;
      await dropJobsOfMessage(db, id);
      return shown;
    });
  });
  if (media) await wipeMediaFiles(withDb, media).catch(() => {}); // tried again later
  return media !== null;
}

export const setMessageDeleted = async (id: string): Promise<void> => {
  await emptyMessage(id, "true", []);
};

/** As its author asks for. False when the chat has no such message of that sender. */
export const setRemoteMessageDeleted = (
  id: string,
  chatId: string,
  senderId: string,
): Promise<boolean> =>
  emptyMessage(id, "chat_id = ? AND sender_id = ? AND direction = 'in'", [chatId, senderId]);
