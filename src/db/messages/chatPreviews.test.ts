/*
 * Checks that the stored chat previews keep pace with the messages table, whether a change comes
 * through the message functions or from plain SQL. One test walks a single chat through a chain of
 * changes and compares the two after each step. The other takes the preview table and its triggers
 * away and expects the next opening to rebuild them from the messages.
 */
import { expect, test } from "vitest";
import type { Message } from "@/types/message";
import {
  closeActiveDatabase,
  deleteContactMessages,
  deleteExpiredMessages,
  insertReceivedMessage,
  lastMessageByChat,
  loadChatPreviews,
  saveMessage,
  setMessageDeleted,
  withDb,
} from "../local";

const message = (id: string, createdAt: number, fields: Partial<Message> = {}): Message => ({
  id,
  chatId: "chat",
  direction: "in",
  body: `text of ${id}`,
  createdAt,
  ...fields,
});

test("the preview of a chat is its newest message after every change", async () => {
  // The order matters, as each step builds on the rows left before it: "late" at 5 can't displace
  // "a" at 10, and "short" has expired already, so "b" stays in front even before the cleanup.
  const steps: [work: () => Promise<unknown>, preview: Partial<Message> | null][] = [
    [() => saveMessage(message("a", 10)), { id: "a" }],
    [() => insertReceivedMessage(message("late", 5)), { id: "a" }],
    [() => insertReceivedMessage(message("b", 20)), { id: "b", body: "text of b" }],
    [() => saveMessage(message("b", 20, { body: "edited" })), { id: "b", body: "edited" }],
    [() => setMessageDeleted("b"), { id: "b", body: "", deleted: true }],
    [() => saveMessage(message("short", 30, { expiresAt: 1 })), { id: "b" }],
    [deleteExpiredMessages, { id: "b" }],
    [() => withDb((db) => db.run("DELETE FROM messages WHERE id = 'b'")), { id: "a" }],
    [() => deleteContactMessages("chat"), null],
  ];
  for (const [work, preview] of steps) {
    await work();
    // A chat without messages has no entry, so the default turns that into the null compared
    // below.
    const { chat = null } = await loadChatPreviews();
    expect(chat).toEqual(await lastMessageByChat("chat"));
    if (preview) expect(chat).toMatchObject(preview);
    else expect(chat).toBeNull();
  }
  // A leftover row could still load as no preview, so the table itself must be empty.
  expect(await withDb((db) => db.all("SELECT * FROM chat_previews"))).toEqual([]);
});

test.each([
  ["without previews", ""],
  ["with those of an older version", "CREATE TABLE chat_previews (chat_id TEXT PRIMARY KEY)"],
])("a database %s gets them when it is opened", async (_, older) => {
  // The newest is written second, so neither the first nor the last row written passes for it.
  for (const [id, createdAt] of [
    ["old", 1],
    ["new", 3],
    ["late", 2],
  ] as const) {
    await saveMessage(message(id, createdAt));
    await saveMessage(message(`${id} b`, createdAt, { chatId: "b" }));
  }
  const before = await loadChatPreviews();
  await withDb((db) =>
    db.execute(`DROP TRIGGER chat_previews_added; DROP TRIGGER chat_previews_changed;
      DROP TRIGGER chat_previews_removed; DROP TABLE chat_previews; ${older}`),
  );
  // The rebuild happens on opening, so the connection has to go first.
  await closeActiveDatabase();
  expect(await loadChatPreviews()).toEqual(before);
  expect(before).toMatchObject({ chat: { id: "new" }, b: { id: "new b" } });
});
