import { expect, test } from "vitest";
import { insertReceivedMessage, loadMessagesByChat, loadWholeChat, withDb } from "@/db/local";
import { addMissingMessages } from "@/db/messages/wholeChats";
import type { Message } from "@/types/message";
import { toMessage } from "./fromRecords";
import { toBackupMessage } from "./records";

const MINUTE_MS = 60_000;

test("what had come late before a backup was made stays above what was written after it", async () => {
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
  await arrive("first", 10, 90);
  const backup = (await loadWholeChat("ben")).map(toBackupMessage);
  const restored = JSON.parse(JSON.stringify(backup)).map((one: unknown) => toMessage(one, ""));
  await withDb(async (db) => {
    await db.run("DELETE FROM messages");
    await addMissingMessages(db, restored);
  });
  await arrive("second", 80, 95);
  expect((await loadMessagesByChat("ben")).map(({ body }) => body)).toEqual(["first", "second"]);
});
