import { inOwnTime, inRelayTime } from "@/net/relayClock";
import type { SqliteConnection, SqlRow } from "@/platform/sqlite/types";
import type { ArrivingMessage, Message } from "@/types/message";
import { DAY_MS } from "@/utils/durations";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { flag, insertNewRow, insertNewRows } from "../rows";
import { missedSince } from "../sessions/handledEnvelopes";
import {
  type JointReceipt,
  KEPT_MS,
  type Receipt,
  writeJointReceipt,
  writeReceipt,
} from "../sessions/receivedSessions";
import { showChats } from "./hiddenChats";
import { noteMediaUses } from "./mediaUses";
import {
  firstSentAt,
  hasNewerOfSender,
  type PlaceInChat,
  placeAtEnd,
  timeInChat,
} from "./placeInChat";
import { toMessageRow } from "./rows";

const toReceivedRow = async (message: Message, isUnread: boolean): Promise<SqlRow> => ({
  ...(await toMessageRow(message)),
  unread: flag(isUnread),
});

/** Clocks of phones are that slow. */
const MAX_AHEAD_MS = 5 * 60_000;

type Dated = ArrivingMessage & { sentAt: number };

/** By the clocks as they are when it is stored. Never much later than now: it would stay the newest. */
function dated(message: ArrivingMessage): Dated {
  const sentAt = message.sentAt ?? inRelayTime(message.createdAt);
  const createdAt = Math.min(ownTimeOf(sentAt, sentAt), Date.now() + MAX_AHEAD_MS);
  return { ...message, sentAt, createdAt };
}

/**
 * Where a message would have been on its way for longer than that, the relay lies about its time. So it does
 * where it dates by our clock what it has just got, and says that this is days behind.
 */
function ownTimeOf(timeMs: number, arrivedAt: number): number {
  const now = Date.now();
  const isJustSent = Math.abs(arrivedAt - now) < MAX_AHEAD_MS && inRelayTime(0) > DAY_MS;
  const isLie = isJustSent || inOwnTime(arrivedAt) < now - KEPT_MS;
  return isLie ? Math.min(timeMs, now) : inOwnTime(timeMs);
}

/**
 * What is sent once more stands where it would have stood then, if newer ones are there: it couldn't be
 * read at first, or was lost since. `missedAt`: when it couldn't. Null when there is one of that id.
 */
async function insertInPlace(
  db: SqliteConnection,
  arriving: ArrivingMessage,
  row: SqlRow,
  place: PlaceInChat,
  missedAt: number | null = null,
): Promise<Message | null> {
  const { formerPlace, ...message } = dated(arriving);
  const firstAt = formerPlace ? await firstSentAt(db, message, formerPlace, missedAt) : missedAt;
  const isLate = firstAt !== null && (await hasNewerOfSender(db, message, firstAt));
  const sentAt = firstAt ?? message.sentAt;
  const first = { ...message, sentAt, createdAt: ownTimeOf(sentAt, message.sentAt) };
  const createdAt = isLate
    ? await timeInChat(db, first, "late")
    : await timeInChat(db, message, place);
  const isNew = await insertNewRow(db, "messages", {
    ...row,
    created_at: createdAt,
    sent_at: sentAt,
  });
  return isNew ? { ...message, createdAt } : null;
}

/**
 * Stores a received message, and with it that it is unread and what was noted of its envelope: all
 * of it or nothing. Gives it as it is stored; null, and no change, when there is one of that id.
 */
export const insertReceivedMessage = (
  message: ArrivingMessage,
  isUnread = false,
  receipt?: Receipt,
  place: PlaceInChat = "own_time",
): Promise<Message | null> =>
  withDb(async (db) => {
    const row = await toReceivedRow(message, isUnread);
    return inTransaction(db, async () => {
      const { senderId = "", envelopeId = "" } = receipt ?? {};
      const missedAt = await missedSince(db, senderId, envelopeId);
      const stored = await insertInPlace(db, message, row, place, missedAt);
      if (!stored) return null;
      await noteMediaUses(db, message);
      await showChats(db, [message.chatId]);
      if (receipt) await writeReceipt(db, receipt);
      return stored;
    });
  });

/** Gives fewer than it gets when one of them is there already. */
async function insertTogether(
  db: SqliteConnection,
  chatId: string,
  messages: readonly ArrivingMessage[],
  rows: readonly SqlRow[],
): Promise<Message[]> {
  const stored: Message[] = [];
  if (messages.some(({ formerPlace }) => formerPlace)) {
    for (const [i, message] of messages.entries()) {
      const one = await insertInPlace(db, message, rows[i] ?? {}, "end");
      if (one) stored.push(one);
    }
  } else {
    const placed = await placeAtEnd(db, chatId, messages.map(dated));
    const times = placed.map(({ createdAt, sentAt }) => ({
      created_at: createdAt,
      sent_at: sentAt,
    }));
    const timed = rows.map((row, i) => ({ ...row, ...times[i] }));
    if (!(await insertNewRows(db, "messages", timed))) return [];
    stored.push(...placed);
  }
  return stored;
}

/**
 * The same for new messages at the end of one chat, in few calls, however many they are. Fails, and
 * changes nothing, when one of them is there already.
 */
export const insertReceivedTogether = (
  chatId: string,
  messages: readonly ArrivingMessage[],
  isUnread: boolean,
  receipt: JointReceipt,
): Promise<Message[]> =>
  withDb(async (db) => {
    const rows = await Promise.all(messages.map((message) => toReceivedRow(message, isUnread)));
    return inTransaction(db, async () => {
      const stored = await insertTogether(db, chatId, messages, rows);
      if (stored.length < messages.length) throw new Error("a message is known");
      for (const message of stored) await noteMediaUses(db, message);
      await showChats(db, [chatId]);
      await writeJointReceipt(db, receipt);
      return stored;
    });
  });
