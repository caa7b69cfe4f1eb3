/*
 * Fills the local database with made-up messages and times the queries and writes of the app on
 * it. Everything about a message follows from its number, so each run works on the same chats,
 * texts and times. The order matters: the queries run on the filled tables, the single inserts
 * come after them, and the database is closed and reopened only at the end.
 */
import {
  closeActiveDatabase,
  deleteExpiredMessages,
  findOrphanedPendingMessages,
  getAllUnreadCounts,
  loadChatPreviews,
  loadMessagePage,
  loadMessagesAround,
  loadPinnedMessages,
  markUnread,
  saveMessage,
  searchMessages,
  withDb,
} from "@/db/local";
import { toMessageRow } from "@/db/messages/rows";
import { replaceRow } from "@/db/rows";
import type { Message } from "@/types/message";
import { type BenchResult, medianMicros, microsOnce } from "./measure";

export const CHATS = 200;
const MESSAGES = 100_000;
/** One chat holds a fifth of everything. */
const LARGE_CHAT_MESSAGES = 20_000;
const FIRST_AT = 1_760_000_000_000;
const SINGLE_INSERTS = 1_000;
const ROUNDS = 41;

/**
 * Message 19,999 is still in "chat 0"; message 20,000 goes to "chat 101", since 20,000 % 199 is
 * 100. The other 80,000 spread evenly, about 402 to a chat. A `count` of up to 20,000 in
 * `fillChats` therefore fills "chat 0" alone.
 */
const chatOf = (i: number): string =>
  i < LARGE_CHAT_MESSAGES ? "chat 0" : `chat ${1 + (i % (CHATS - 1))}`;

/**
 * The times are shuffled, so that rows aren't stored in the order in which they are read: message
 * 1 is at second 7,919, message 13 at 2,947. As 7,919 and 100,000 share no factor, no two of the
 * first 100,000 messages get the same second.
 */
const makeMessage = (i: number): Message => ({
  id: `message ${i}`,
  chatId: chatOf(i),
  direction: i % 3 === 0 ? "out" : "in",
  body: `Message ${i}: the train was late again, so let's meet at half past seven instead.`,
  createdAt: FIRST_AT + ((i * 7_919) % MESSAGES) * 1000,
  deliveryStatus: "read",
  pinned: i >= LARGE_CHAT_MESSAGES && i % 4_000 === 0, // one in every tenth chat
  expiresAt: i % 10 === 0 ? 9_000_000_000_000 : null,
});

/** 100,000 messages in the chats "chat 0" to "chat 199". */
export const fillChats = (count = MESSAGES): Promise<void> =>
  withDb(async (db) => {
    // One transaction for all rows, so the time for each holds no commit of its own.
    await db.execute("BEGIN");
    for (let i = 0; i < count; i++) {
      await replaceRow(db, "messages", await toMessageRow(makeMessage(i)));
    }
    await db.execute("COMMIT");
  });

export async function leaveOneUnread(chatId: string): Promise<void> {
  // An empty chat has no newest message and stays as it is.
  const [newest] = await loadMessagePage(chatId, { limit: 1 });
  if (newest) await markUnread(newest.id);
}

/** A phone with 100,000 messages in 200 chats; every body is sealed and opened. */
export async function benchDatabase(): Promise<BenchResult[]> {
  // Opens the database first, so that the filling doesn't pay for it.
  await withDb(() => {});
  const filling = await microsOnce(() => fillChats());
  for (let i = 0; i < CHATS; i++) await leaveOneUnread(`chat ${i}`);
  // Halfway through the 100,000 seconds, so the page starts deep inside the chat and not at its
  // end.
  const middle = { createdAt: FIRST_AT + (MESSAGES / 2) * 1000, id: "" };
  const now = Date.now();

  const measures: [string, () => Promise<unknown>][] = [
    ["newest 50 messages of a chat of 20,000", () => loadMessagePage("chat 0")],
    ["newest 50 messages of a chat of 400", () => loadMessagePage("chat 1")],
    ["50 older messages of a chat of 20,000", () => loadMessagePage("chat 0", { before: middle })],
    ["50 messages around one", () => loadMessagesAround("chat 0", "message 500")],
    ["previews of 200 chats", loadChatPreviews],
    ["unread counts of 200 chats", getAllUnreadCounts],
    ["pinned messages of all chats", loadPinnedMessages],
    ["deletion of expired messages, none due", deleteExpiredMessages],
    ["waiting messages without a job", () => findOrphanedPendingMessages(now)],
    ["search without a hit (5,000 messages opened)", () => searchMessages("nowhere")],
  ];
  const results = [
    { name: "100,000 inserts in one transaction, each", micros: filling / MESSAGES },
  ];
  for (const [name, work] of measures) {
    results.push({ name, micros: await medianMicros(work, ROUNDS) });
  }

  const inserting = await microsOnce(async () => {
    // Numbers from 100,000 on, so that these ids are new and no row of the filling is met again.
    for (let i = 0; i < SINGLE_INSERTS; i++) await saveMessage(makeMessage(MESSAGES + i));
  });
  results.push({ name: "1,000 single inserts, each", micros: inserting / SINGLE_INSERTS });

  const opening = await medianMicros(async () => {
    // Closed in every round, as an open database would leave nothing to measure but the query.
    await closeActiveDatabase();
    await withDb((db) => db.first("SELECT id FROM messages LIMIT 1"));
  }, 5);
  results.push({ name: "opening the database", micros: opening });
  return results;
}
