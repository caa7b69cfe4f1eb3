import { expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import {
  deleteChatState,
  deleteExpiredMessages,
  getAllChatEphemeralTimers,
  getAllUnreadCounts,
  getChatEphemeralTimer,
  getChatState,
  getMessage,
  incrementUnread,
  resetUnread,
  saveMessage,
  setChatDraft,
  setChatEphemeralTimer,
  withDb,
} from "../local";

test("draft, unread count and timer of a chat don't touch each other", async () => {
  expect(await getChatState("a")).toEqual({ draft: null, unreadCount: 0 });
  await Promise.all([incrementUnread("a"), incrementUnread("a")]);
  await setChatDraft("a", "not yet");
  await setChatEphemeralTimer("a", 60);
  await setChatEphemeralTimer("b", 0);
  expect(await getChatState("a")).toEqual({ draft: "not yet", unreadCount: 2 });
  expect(await getAllUnreadCounts()).toEqual({ a: 2 });
  expect(await getAllChatEphemeralTimers()).toEqual({ a: 60 });

  await setChatDraft("a", "");
  await resetUnread("a");
  expect(await getChatState("a")).toEqual({ draft: null, unreadCount: 0 });
  expect(await getAllUnreadCounts()).toEqual({});
  await deleteChatState("a");
  expect(await getChatEphemeralTimer("a")).toBe(0);
});

test("a draft that can't be opened counts as none", async () => {
  await withDb((db) => db.run("INSERT INTO chat_state (chat_id, draft) VALUES ('c', 'encv1:x')"));
  expect((await getChatState("c")).draft).toBeNull();
});

test("a message is deleted at its time, with its files", async () => {
  const photo = `${files.documentDirectory}media/photo.jpg`;
  await files.writeBytes(photo, new Uint8Array(1));
  const now = Date.now();
  const message = { chatId: "a", direction: "in", body: "x", createdAt: 1 } as const;
  const attachments = [{ type: "image" as const, uri: photo }];
  await saveMessage({ ...message, id: "due", expiresAt: now, attachments });
  await saveMessage({ ...message, id: "later", expiresAt: now + 1 });
  await saveMessage({ ...message, id: "never" });
  vi.spyOn(Date, "now").mockReturnValue(now);
  await deleteExpiredMessages();
  vi.restoreAllMocks();
  const left = await Promise.all(["due", "later", "never"].map(getMessage));
  expect(left.map((one) => one?.id)).toEqual([undefined, "later", "never"]);
  expect((await files.info(photo)).exists).toBe(false);
});
