/*
 * Sends messages through a whole backup and restore against the local database and checks what
 * must survive: the order in a chat, the time of writing, and the note that stands for lost files.
 * The first three tests store messages, then let the restore helper convert them, empty the table
 * and add them again. The last one needs no database and chains the two converters twice.
 */
import { expect, test } from "vitest";
import {
  insertReceivedMessage,
  loadMessagesByChat,
  loadWholeChat,
  saveMessage,
  withDb,
  writtenAt,
} from "@/db/local";
import { addMissingMessages } from "@/db/messages/wholeChats";
import { learnRelayTime } from "@/net/relayClock";
import type { Message } from "@/types/message";
import { toMessage } from "./fromRecords";
import { toBackupMessage } from "./records";

const MINUTE_MS = 60_000;

/** As on a new phone. */
async function restore(chatId: string): Promise<void> {
  const backup = (await loadWholeChat(chatId)).map(toBackupMessage);
  // Going through JSON drops undefined fields, as a real file does, so toMessage sees only what a
  // restore would find.
  const restored = JSON.parse(JSON.stringify(backup)).map((one: unknown) => toMessage(one, ""));
  await withDb(async (db) => {
    // This empties every chat, while only the given one is added again.
    await db.run("DELETE FROM messages");
    await addMissingMessages(db, restored);
  });
}

test("what had come late before a backup was made stays above what was written after it", async () => {
  // Minute 100 is now, so at(90) lies ten minutes back.
  const at = (minute: number) => Date.now() + (minute - 100) * MINUTE_MS;
  /** Once more: the one before it is gone. */
  const arrive = (body: string, writtenAt: number, createdAt: number) => {
    const text: Message = {
      ...{ id: body, chatId: "ben", direction: "in", senderId: "ben", body },
      createdAt: at(createdAt),
    };
    const formerPlace = { writtenAt: at(writtenAt), after: null };
    return insertReceivedMessage({ ...text, formerPlace }, false, undefined, "end");
  };
  // Written at 10 but arrived at 90. If the backup lost writtenAt, only 90 would be left, and
  // "second", written at 80, could move above it.
  await arrive("first", 10, 90);
  await restore("ben");
  await arrive("second", 80, 95);
  expect((await loadMessagesByChat("ben")).map(({ body }) => body)).toEqual(["first", "second"]);
});

test("an own text keeps the time of its writing though the clock is put back before a restore", async () => {
  const createdAt = Date.now();
  const text = { id: "own", createdAt, chatId: "carla", direction: "out", body: "" } as const;
  await saveMessage(text);
  // The relay's time is now known to be 300 minutes ahead of the phone's, yet the restored text
  // must still give its own createdAt.
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: createdAt + 300 * MINUTE_MS }));
  await restore("carla");
  expect(await writtenAt(text)).toBe(createdAt);
});

test("what came once more from a phone that counts parts of milliseconds is there after a restore", async () => {
  const createdAt = Date.now() - 100 * MINUTE_MS;
  const text = { chatId: "dora", direction: "in", senderId: "dora", body: "" } as const;
  await insertReceivedMessage({ ...text, id: "newer", createdAt: createdAt + MINUTE_MS });
  // The half millisecond must pass through the file without the message being refused. Written a
  // minute before "newer", it is listed first although it arrived last.
  const formerPlace = { writtenAt: createdAt + 0.5, after: null };
  const expiresAt = Date.now() + 1440 * MINUTE_MS + 0.5;
  const repeat = { ...text, id: "repeat", createdAt: Date.now(), expiresAt, formerPlace };
  await insertReceivedMessage(repeat, false, undefined, "end");
  await restore("dora");
  expect((await loadMessagesByChat("dora")).map(({ id }) => id)).toEqual(["repeat", "newer"]);
});

test.each(["", "at the lake"])(
  "what a backup has no files for is no text after a second one either: %j",
  (caption) => {
    const photo = { id: "photo", chatId: "ben", direction: "out", createdAt: 1 } as const;
    const restored = (message: Message, note: string) => {
      const again = toMessage(toBackupMessage(message), note);
      if (!again) throw new Error("nothing came back");
      return again;
    };
    const first = restored({ ...photo, body: caption, mediaUri: "blob:a" }, "[no photo]");
    expect(first.body).toContain("[no photo]");
    const body = caption ? `${caption}\n[sin foto]` : "[sin foto]";
    // The second round must replace the first note, not add to it: "at the lake\n[no photo]" loses
    // its last line and becomes "at the lake\n[sin foto]".
    expect(restored(first, "[sin foto]")).toMatchObject({ body, attachments: [] });
  },
);
