/*
 * Writes drafts, timers, messages and outbox jobs through the database module and reads back what
 * is left after a deletion, a passed time or another run of the schema. Two tests write to
 * `chat_state` directly, to get a draft that can't be opened and a row that has nothing but an
 * unread number.
 */
import { expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import {
  countOutboxJobsForBubble,
  deleteChatState,
  deleteExpiredMessages,
  enqueueOutboxJob,
  getAllChatEphemeralTimers,
  getAllUnread,
  getChatDraft,
  getChatEphemeralTimer,
  getMessage,
  insertReceivedMessage,
  resetUnread,
  saveMessage,
  setChatDraft,
  setChatEphemeralTimer,
  setRemoteMessageDeleted,
  withDb,
} from "../local";
import { initSchema } from "../schema";

test("draft and timer of a chat don't touch each other", async () => {
  expect(await getChatDraft("a")).toBeNull();
  await setChatDraft("a", "not yet");
  await setChatEphemeralTimer("a", 60);
  // A timer of 0 is stored for `b`, but the list of all timers asks for more than 0 and leaves it
  // out.
  await setChatEphemeralTimer("b", 0);
  expect(await getChatDraft("a")).toBe("not yet");
  expect(await getAllChatEphemeralTimers()).toEqual({ a: 60 });

  // An empty text is stored as NULL: the draft is gone, while the row stays with its timer.
  await setChatDraft("a", "");
  expect(await getChatDraft("a")).toBeNull();
  await deleteChatState("a");
  expect(await getChatEphemeralTimer("a")).toBe(0);
});

test("a draft that can't be opened counts as none", async () => {
  // Goes past `setChatDraft`, which would have sealed the text.
  await withDb((db) => db.run("INSERT INTO chat_state (chat_id, draft) VALUES ('c', 'encv1:x')"));
  expect(await getChatDraft("c")).toBeNull();
});

test("a message is deleted at its time, with its files and what would send it", async () => {
  const photo = `${files.documentDirectory}media/photo.jpg`;
  await files.writeBytes(photo, new Uint8Array(1));
  const now = Date.now();
  const message = { chatId: "a", direction: "in", body: "x", createdAt: 1 } as const;
  const attachments = [{ type: "image" as const, uri: photo }];
  await saveMessage({ ...message, id: "due", expiresAt: now, attachments });
  await saveMessage({ ...message, id: "later", expiresAt: now + 1 });
  await saveMessage({ ...message, id: "never" });
  for (const bubbleId of ["due", "later"]) {
    const to = { recipientOrvelId: "a", recipientPubkeyB64: "key" };
    const job = { jobId: bubbleId, msgId: bubbleId, bubbleId, payload: "x", createdAt: 1 };
    await enqueueOutboxJob({ ...job, ...to, kind: "direct" });
  }
  // `due` ends at exactly `now`, `later` one millisecond after it. With a running clock both could
  // have passed by the time of the deletion.
  vi.spyOn(Date, "now").mockReturnValue(now);
  await deleteExpiredMessages();
  vi.restoreAllMocks();
  const left = await Promise.all(["due", "later", "never"].map(getMessage));
  expect(left.map((one) => one?.id)).toEqual([undefined, "later", "never"]);
  expect((await files.info(photo)).exists).toBe(false);
  const waiting = await Promise.all(["due", "later"].map(countOutboxJobsForBubble));
  expect(waiting).toEqual([0, 1]);
});

test("what is unread counts until it is read, gone, or deleted by its author", async () => {
  const message = { chatId: "u", senderId: "u", direction: "in", body: "x" } as const;
  const now = Date.now();
  for (const [id, expiresAt] of [
    ["a", now],
    ["b", null],
    ["c", null],
    ["d", null],
  ] as const) {
    // The letters give the times 97 to 100, so `a` is the oldest. It ends at `now` and has expired
    // when the count is taken: of four unread ones three are left, from `b` on.
    await insertReceivedMessage({ ...message, id, createdAt: id.charCodeAt(0), expiresAt }, true);
  }
  await insertReceivedMessage({ ...message, id: "seen", createdAt: 200 });
  expect(await getAllUnread()).toEqual({ u: { count: 3, firstId: "b" } });
  await setRemoteMessageDeleted("b", "u", "u");
  expect(await getAllUnread()).toEqual({ u: { count: 2, firstId: "c" } });
  await resetUnread("u");
  expect(await getAllUnread()).toEqual({});
});

test("a database that only has a number keeps the newest received messages unread", async () => {
  const message = { chatId: "old", body: "x" } as const;
  // The index is the time. The number 2 means the two newest received ones, at 3 and 1; the own
  // one at 2 doesn't count, so the first unread is `old 1`.
  for (const [createdAt, direction] of (["in", "in", "out", "in", "out"] as const).entries()) {
    await saveMessage({ ...message, id: `old ${createdAt}`, direction, createdAt });
  }
  await withDb(async (db) => {
    await db.run("INSERT INTO chat_state (chat_id, unread_count) VALUES ('old', 2)");
    await initSchema(db);
  });
  expect(await getAllUnread()).toEqual({ old: { count: 2, firstId: "old 1" } });
});
