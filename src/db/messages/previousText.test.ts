/*
 * Stores own messages in a chat, lets them leave the outbox in and out of the order of writing,
 * and asks the database which one a text should name as the one before it. The order of writing is
 * that of the calls of `own`, the order of leaving that of the calls of `leave`. A new chat ID for
 * each test keeps rows of earlier tests out of the answers.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { randomUuid } from "@/crypto/uuid";
import * as db from "@/db/local";
import type { Message } from "@/types/message";

let chatId: string;

beforeEach(() => {
  chatId = randomUuid();
  let now = Date.now();
  vi.spyOn(Date, "now").mockImplementation(() => ++now); // no two things at once
});
afterEach(() => void vi.restoreAllMocks());

const own = (name: string): Message => ({
  id: `${name} ${chatId}`,
  chatId,
  direction: "out",
  body: name,
  createdAt: Date.now(),
  deliveryStatus: "pending",
});

const jobOf = ({ id }: Message) => ({
  jobId: id,
  msgId: id,
  recipientOrvelId: chatId,
  recipientPubkeyB64: "",
  payload: "{}",
  kind: "direct" as const,
  groupId: null,
});

const leave = (message: Message) => db.endOutboxJob(jobOf(message), message.id, "sent");

async function send(name: string): Promise<Message> {
  const text = own(name);
  await db.saveMessage(text, jobOf(text));
  await leave(text);
  return text;
}

it.each(["has left", "waits"])(
  "after a restart, a photo that took its time and %s is the last one before a new text",
  async (state) => {
    const photo = own("photo");
    // Saved without a job it is pending and has no outbox row, so it doesn't count as having left,
    // and the text overtakes it.
    await db.saveMessage(photo);
    await send("text");
    await db.enqueueJobOfMessage(jobOf(photo));
    if (state === "has left") await leave(photo);
    // A waiting job sorts before all that has left. Once the photo has left, its later time of
    // leaving outweighs its earlier `createdAt`.
    expect(await db.previousText({ chatId, id: "new" })).toBe(photo.id);
  },
);

it("a text that is sent once more doesn't seem to be from after a photo that took its time", async () => {
  const first = await send("first");
  const photo = own("photo");
  await db.saveMessage(photo);
  const text = await send("text");
  await db.enqueueJobOfMessage(jobOf(photo));
  await leave(photo);
  // By `createdAt` alone the photo would stand between the two.
  expect(await db.sentBefore(text)).toMatchObject({ id: first.id, expectedId: first.id });
});

it("what can't be sent once more, as its files stayed behind, isn't what a reader is told to look for", async () => {
  const first = await send("first");
  const photo = await send("photo");
  // An empty list, unlike null, rules a message out as a candidate.
  await db.updateMessageAttachments(photo.id, []);
  expect(await db.previousText({ chatId, id: "new" })).toBe(first.id);
});

it("also by a clock that is behind, a photo is only above what was written after it", async () => {
  await send("first");
  const ahead = { direction: "in" as const, createdAt: Date.now() + 25_000 };
  await db.saveMessage({ ...own("question"), ...ahead });
  const answer = own("answer");
  await db.saveMessage(answer, jobOf(answer), "end");
  await leave(answer);
  const photo = own("photo");
  await db.saveMessage(photo, undefined, "end");
  expect(await db.lastBeforeOvertaken(photo)).toBeNull();
  await db.setMessageDeleted(answer.id); // its reader may still have it
  const later = own("later");
  await db.saveMessage(later, jobOf(later), "end");
  // `later` only waits in the outbox, but that is enough for the photo to be overtaken. The search
  // doesn't leave out deleted messages.
  expect(await db.lastBeforeOvertaken(photo)).toBe(answer.id);
});
