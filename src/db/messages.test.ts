/*
 * Checks how messages are stored, read back, delivered, deleted, paged and searched, through the
 * same entry point that the rest of the app uses. The tests share one database: messages and the
 * outbox are emptied before each test, while contacts and files stay unless a test rewrites them.
 * Most rows are made with one small factory and saved normally; raw SQL is used where a row must
 * be damaged, where many are needed, or where the stored form itself is looked at.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { files } from "@/platform/files";
import { DELIVERY_STATUSES, type Message } from "@/types/message";
import {
  advanceMessageDelivery,
  deleteContactMessages,
  enqueueOutboxJob,
  findOrphanedPendingMessages,
  getContact,
  getMessage,
  getPinnedMessage,
  insertReceivedMessage,
  insertReceivedTogether,
  lastMessageByChat,
  loadChatPreviews,
  loadMessagePage,
  loadMessagesAround,
  loadMessagesByChat,
  loadPinnedMessages,
  nextDeliveryStatus,
  saveContact,
  saveMessage,
  searchableText,
  searchMessages,
  setMessageDeleted,
  setRemoteMessageDeleted,
  updateMessageDelivery,
  withDb,
} from "./local";

/**
 * By default an incoming text in "chat", written by "chat" at time 1000. Several tests rely on
 * that time: messages without one of their own are newer than those at 1 or 2, and equal to each
 * other.
 */
const message = (id: string, fields: Partial<Message> = {}): Message => ({
  id,
  chatId: "chat",
  direction: "in",
  body: `text of ${id}`,
  createdAt: 1000,
  senderId: "chat",
  ...fields,
});

type MessageKeys = Parameters<typeof loadMessagePage>[1];
const idsOf = (messages: readonly { id: string }[]) => messages.map(({ id }) => id);

// Runs before the `beforeEach` of an inner group, so the rows which those add are still there when
// the test starts.
beforeEach(() => withDb((db) => db.execute("DELETE FROM messages; DELETE FROM outbox")));

describe("rows", () => {
  test("a message reads as it was saved", async () => {
    const full: Message = {
      ...message("m", { direction: "out", body: "héllo 👋", createdAt: 1_766_000_000_123 }),
      type: "image",
      mediaUri: `${files.documentDirectory}media/a.jpg`,
      replyToId: "before",
      reactions: { "👍": ["a", "b"] },
      starred: true,
      deleted: false,
      pinned: true,
      deliveryStatus: "delivered",
      expiresAt: 1_999_999_999_999,
      lifetimeMs: 30_000,
      attachments: [{ type: "file", uri: "blob:x:k:n", fileName: "x.pdf" }],
    };
    await saveMessage(full);
    expect(await getMessage("m")).toEqual(full);
    // Equal values after reading don't show how they are stored, so the raw row is searched for
    // the text and the file name: neither may stand there in the clear.
    const stored = await withDb((db) => db.first("SELECT body, media_uri FROM messages"));
    expect(JSON.stringify(stored)).not.toMatch(/héllo|a\.jpg/);
  });

  test("what can't be read counts as missing", async () => {
    // Written with SQL, since each column is damaged in its own way: a body and a media reference
    // that can't be decrypted, a list that is cut off, an object in place of a list, and an
    // unknown status. One bad column must not make the whole message unreadable.
    await withDb((db) =>
      db.execute(`INSERT INTO messages (id, chat_id, direction, body, created_at, media_uri,
        reactions, attachments, delivery_status)
        VALUES ('m', 'chat', 'in', 'encv1:{"ct":"AAAA","n":"AAAA"}', 1, 'encv1:x', '[1', '{}', 'lost')`),
    );
    expect(await getMessage("m")).toMatchObject({
      body: "",
      type: "text",
      mediaUri: null,
      reactions: undefined,
      attachments: null,
      deliveryStatus: "sent",
    });
  });

  test("a received message never replaces one that is there", async () => {
    await saveMessage(message("m", { body: "mine", direction: "out", chatId: "friend" }));
    // The ID is taken in another chat already. Null tells the caller that nothing was stored, and
    // neither the body nor the chat of the first message changes.
    expect(await insertReceivedMessage(message("m", { body: "theirs" }))).toBeNull();
    expect(await getMessage("m")).toMatchObject({ body: "mine", chatId: "friend" });
    expect(await insertReceivedMessage(message("n"))).toMatchObject({ id: "n" });
  });

  test.each<[string, () => Promise<unknown>]>([
    ["a received message", () => insertReceivedMessage(message("m"))],
    [
      "several at once",
      () => {
        const session = { text: "", from: null, becomesCurrent: true, readAt: 1 } as const;
        const receipt = { senderId: "chat", envelopeIds: ["m"], session };
        return insertReceivedTogether("chat", [message("m")], true, receipt);
      },
    ],
    ["an own message", () => saveMessage(message("m", { direction: "out" }))],
  ])("%s brings a hidden chat back, whatever becomes of the app right after", async (_, store) => {
    // Both contacts start hidden again in each case, as contacts are not emptied between tests.
    // "other" shows that only the chat of the message comes back.
    const contact = { publicKeyB64: "k", name: "Ana", verified: false, addedAt: 1, hidden: true };
    await saveContact({ ...contact, orvelId: "chat" });
    await saveContact({ ...contact, orvelId: "other" });
    await store();
    expect((await getContact("chat"))?.hidden).toBe(false);
    expect((await getContact("other"))?.hidden).toBe(true);
  });
});

describe("delivery", () => {
  test("the status of a message only moves forward", () => {
    // One line for each current status, one word for each next one, both in the order of
    // `DELIVERY_STATUSES`. A late "sent" leaves "delivered" as it is, and so does "failed". The
    // one way back is from "failed" to "pending", for another try.
    const table = DELIVERY_STATUSES.map((current) =>
      DELIVERY_STATUSES.map((next) => nextDeliveryStatus(current, next)).join(" "),
    );
    expect(table).toEqual([
      "pending sent delivered read failed",
      "sent sent delivered read failed",
      "delivered delivered delivered read delivered",
      "read read read read read",
      "pending failed failed failed failed",
    ]);
  });

  test("a stored status that is none counts as sent", async () => {
    await saveMessage(message("m"));
    await withDb((db) => db.run("UPDATE messages SET delivery_status = 'lost'"));
    // If the unknown status were taken for "failed", this would make it "pending".
    await advanceMessageDelivery("m", "pending");
    expect((await getMessage("m"))?.deliveryStatus).toBe("sent");
    await advanceMessageDelivery("m", "read");
    expect((await getMessage("m"))?.deliveryStatus).toBe("read");
  });

  // A job serves a message by `msgId` or by `bubbleId`: the second job's `msgId` names none of the
  // saved messages, yet "by bubble" is not an orphan.
  test("finds waiting messages that no job serves", async () => {
    for (const id of ["by message", "by bubble", "orphan"]) {
      await saveMessage(message(id, { direction: "out", deliveryStatus: "pending" }));
    }
    const job = { recipientOrvelId: "x", recipientPubkeyB64: "k", payload: "{}", createdAt: 1 };
    await enqueueOutboxJob({ ...job, jobId: "1", msgId: "by message", kind: "direct" });
    await enqueueOutboxJob({
      ...job,
      jobId: "2",
      msgId: "o",
      kind: "group",
      bubbleId: "by bubble",
    });
    // The time is an exclusive bound: the messages are from 1000, so 1001 finds the orphan and
    // 1000 doesn't.
    expect(await findOrphanedPendingMessages(1001)).toEqual([{ id: "orphan", chatId: "chat" }]);
    expect(await findOrphanedPendingMessages(1000)).toEqual([]);
  });
});

describe("deletion", () => {
  const photo = `${files.documentDirectory}media/photo.jpg`;
  const photoExists = async () => (await files.info(photo)).exists;

  // Written anew for each test, because a successful deletion takes the file with it.
  beforeEach(async () => {
    await files.writeBytes(photo, new Uint8Array(1));
    await saveMessage(message("m", { mediaUri: photo, starred: true }));
  });

  test("leaves the row and takes the text and the media", async () => {
    await setMessageDeleted("m");
    expect(await getMessage("m")).toMatchObject({
      deleted: true,
      body: "",
      mediaUri: null,
      starred: true,
    });
    expect(await photoExists()).toBe(false);
  });

  // The message is in "chat" and from "chat", and both must match. A refused request answers false
  // and leaves the photo in place.
  test.each([
    ["another sender", "chat", "mallory", false],
    ["another chat", "group", "chat", false],
    ["its author", "chat", "chat", true],
  ])("asked for by %s", async (_, chatId, senderId, deleted) => {
    expect(await setRemoteMessageDeleted("m", chatId, senderId)).toBe(deleted);
    expect((await getMessage("m"))?.deleted).toBe(deleted);
    expect(await photoExists()).toBe(!deleted);
  });
});

test("others get at the database while a long chat is deleted", async () => {
  await withDb((db) =>
    db.execute(`WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 4999)
      INSERT INTO messages (id, chat_id, direction, body, created_at)
        SELECT 'm' || i, 'long', 'in', 'x', i FROM n`),
  );
  const count = () => withDb((db) => db.first("SELECT count(*) AS rows FROM messages"));
  // Not awaited on purpose: what follows has to get its turn between the steps of the deletion.
  const deletion = deleteContactMessages("long");
  await insertReceivedMessage(message("meanwhile", { chatId: "long", createdAt: 1 }));
  // The old messages are out of sight at once, though the count below still finds more than 3000
  // rows. The new one has an earlier time than most of them and must not be swept away with them.
  expect(idsOf(await loadMessagesByChat("long"))).toEqual(["meanwhile"]);
  expect((await loadChatPreviews()).long?.id).toBe("meanwhile");
  expect((await count())?.rows).toBeGreaterThan(3000);
  await deletion;
  expect(await count()).toEqual({ rows: 1 });
});

describe("pages", () => {
  /** "00" to "11", two of them at each time. */
  beforeEach(async () => {
    for (let i = 0; i < 12; i++) {
      const id = String(i).padStart(2, "0");
      // Times run from 0 to 5, so "06" and "07" share time 3. Page borders that fall between such
      // a pair show whether the order within one moment counts.
      await saveMessage(message(id, { createdAt: Math.floor(i / 2) }));
    }
    // It would be the newest message and the newest pin of the chat if expired ones were not left
    // out.
    await saveMessage(message("expired", { createdAt: 99, expiresAt: 1, pinned: true }));
    await saveMessage(message("other", { chatId: "b", createdAt: 50 }));
  });

  test("go through a chat in both directions without a gap", async () => {
    const newest = await loadMessagePage("chat", { limit: 5 });
    // The first page ends with "07", and "06" has the same time: going by time alone would skip it
    // or give "07" twice.
    const older = await loadMessagePage("chat", { limit: 5, before: newest.at(-1) });
    const oldest = await loadMessagePage("chat", { limit: 5, before: older.at(-1) });
    expect([newest, older, oldest].map((page) => idsOf(page).join(" "))).toEqual([
      "11 10 09 08 07",
      "06 05 04 03 02",
      "01 00",
    ]);
    expect(await loadMessagePage("chat", { limit: 5, after: older[0] })).toEqual(newest);
  });

  // With five wanted, "06" gets two on either side. At the newest end older ones fill the page, at
  // the oldest end it stays short. A message of another chat gives nothing.
  test.each([
    ["06", "08 07 06 05 04"],
    ["11", "11 10 09 08 07"],
    ["00", "02 01 00"],
    ["other", ""],
  ])("around message %s", async (id, ids) => {
    expect(idsOf((await loadMessagesAround("chat", id, 5)).messages).join(" ")).toBe(ids);
  });

  test("messages of the same moment stay in the order in which they came", async () => {
    for (const id of ["c", "a", "d", "b"]) await saveMessage(message(id, { chatId: "burst" }));
    // Saving a message again must not move it behind those that came after it.
    await saveMessage(message("c", { chatId: "burst", starred: true }));
    expect(idsOf(await loadMessagesByChat("burst"))).toEqual(["c", "a", "d", "b"]);
    const newest = await loadMessagePage("burst", { limit: 2 });
    const older = await loadMessagePage("burst", { before: newest.at(-1) });
    expect(idsOf([...newest, ...older])).toEqual(["b", "d", "a", "c"]);
    expect(await loadMessagePage("burst", { after: older[0] })).toEqual(newest);
    expect((await loadChatPreviews()).burst?.id).toBe("b");
  });

  test("the page beside a message that has gone misses none of the same moment", async () => {
    const [, , nine] = await loadMessagePage("chat");
    const [six] = (await loadMessagesAround("chat", "06", 1)).messages;
    // Both keys now name rows that are gone, so their place can't be looked up by ID. "08" shares
    // its time with "09", and "07" with "06": each must still be found.
    await withDb((db) => db.run("DELETE FROM messages WHERE id IN ('06', '09')"));
    const page = (key: MessageKeys) => loadMessagePage("chat", { limit: 2, ...key });
    expect(idsOf(await page({ before: nine }))).toEqual(["08", "07"]);
    expect(idsOf(await page({ after: six }))).toEqual(["08", "07"]);
  });

  test("previews and pins of all chats leave expired messages out", async () => {
    await saveMessage(message("pin 1", { createdAt: -1, pinned: true }));
    await saveMessage(message("pin 2", { createdAt: 0, pinned: true }));
    // Deleted messages, unlike expired ones, stay in the previews, but without the body that the
    // row was given.
    await saveMessage(message("gone", { chatId: "b", createdAt: 60, deleted: true, body: "x" }));
    const previews = await loadChatPreviews();
    expect(Object.keys(previews).sort()).toEqual(["b", "chat"]);
    expect(previews.chat).toMatchObject({ id: "11", body: "text of 11" });
    expect(previews.b).toMatchObject({ id: "gone", body: "", deleted: true });
    expect(await lastMessageByChat("chat")).toEqual(previews.chat);
    expect(idsOf(Object.values(await loadPinnedMessages()))).toEqual(["pin 2"]);
    expect((await getPinnedMessage("chat"))?.id).toBe("pin 2");
    // Unlike the previews and pins, the whole chat, oldest first, still includes the expired
    // message.
    expect((await loadMessagesByChat("chat")).at(-1)?.id).toBe("expired");
  });
});

describe("search", () => {
  // "[pollution]" begins like the marker of a poll, but a marker needs a colon or a closing
  // bracket right after its name.
  test.each([
    ["  hello ", "hello"],
    ["[file:Report.pdf:blob:x]", "Report.pdf"],
    ["[file: :blob:x]", null],
    ["[multi:[]]", null],
    ["[viewonce]", null],
    ["[pollution]", "[pollution]"],
    [" ", null],
  ])("sees of %j only %j", (body, text) => {
    expect(searchableText(body)).toBe(text);
  });

  test("finds the newest readable messages that hold the text", async () => {
    await saveMessage(message("old", { body: "the REPORT", createdAt: 1 }));
    await saveMessage(message("file", { body: "[file:Report.pdf:blob:x:k:n]", createdAt: 2 }));
    await saveMessage(message("image", { body: "report", type: "image" }));
    await saveMessage(message("expired", { body: "report", expiresAt: 500 }));
    await saveMessage(message("deleted", { body: "report", deleted: true }));
    expect(idsOf(await searchMessages(" Report "))).toEqual(["file", "old"]);
    expect(idsOf(await searchMessages("report", { limit: 1 }))).toEqual(["file"]);
    // The image, expired and deleted messages are newer than the file, yet a scan of one row finds
    // it: rows that are left out don't use up the scan.
    expect(idsOf(await searchMessages("report", { scan: 1 }))).toEqual(["file"]);
    // The file's body holds "blob:", but only its name can be found.
    expect(await searchMessages("blob:")).toEqual([]);
    expect(await searchMessages("  ")).toEqual([]);
  });

  test("finds files by their names where the message has no text", async () => {
    const attachments = [{ type: "file", uri: "blob:x", fileName: "Plan.pdf" }] as const;
    await saveMessage(message("file", { type: "file", body: "", attachments: [...attachments] }));
    expect(idsOf(await searchMessages("plan"))).toEqual(["file"]);
  });

  test("goes through many messages in steps, without missing or repeating one", async () => {
    // Integer division puts 100 messages at each of six times, so steps that went on by time alone
    // would lose or repeat some. The set shows repeats, the length shows gaps.
    await withDb((db) =>
      db.execute(`WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 599)
        INSERT INTO messages (id, chat_id, direction, body, created_at)
          SELECT 'm' || i, 'chat', 'in', 'needle', i / 100 FROM n`),
    );
    const found = idsOf(await searchMessages("needle", { limit: 1000 }));
    expect(new Set(found).size).toBe(600);
    expect(found).toHaveLength(600);
    expect(await searchMessages("needle", { limit: 1000, scan: 270 })).toHaveLength(270);
    // A search that was called off before it began gives an empty list and doesn't fail.
    expect(await searchMessages("needle", { limit: 1000, signal: AbortSignal.abort() })).toEqual(
      [],
    );
  });
});

// It must neither fail nor create a row, as the message may be gone by the time its status
// arrives.
test("an update of a message that doesn't exist changes nothing", async () => {
  await updateMessageDelivery("none", "read");
  expect(await getMessage("none")).toBeNull();
});
