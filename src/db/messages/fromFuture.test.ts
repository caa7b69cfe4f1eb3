/*
 * Stores texts with times ahead of the clock, lets `bringBackFromFuture` move them and checks
 * their order, their ends and the chats it names. Both tests go well past the ten minutes that it
 * lets pass as a difference of clocks.
 */
import { expect, test } from "vitest";
import {
  bringBackFromFuture,
  endOutboxJob,
  loadMessagesByChat,
  loadOutboxJobs,
  saveMessage,
} from "@/db/local";

const NOW = Date.now();
const MINUTE_MS = 60_000;

test("texts from a clock that was ahead for long come back behind those that seem to be of today", async () => {
  const write = (body: string, minutes: number, livesForMinutes = 0) => {
    const createdAt = NOW + minutes * MINUTE_MS;
    const expiresAt = livesForMinutes ? createdAt + livesForMinutes * MINUTE_MS : null;
    return saveMessage({ id: body, chatId: "ben", direction: "out", body, createdAt, expiresAt });
  };
  await write("one", -1);
  await write("two", 30);
  await write("three", 60, 10);
  // The newest is 60 minutes ahead, so 60 come off both later ones. `two` would land at -30,
  // before `one`, and is held at -1, the time of `one`; `three` lands at `NOW`, and its end at 10
  // instead of 70.
  expect(await bringBackFromFuture(NOW)).toEqual(["ben"]);
  const texts = await loadMessagesByChat("ben");
  expect(texts.map(({ body }) => body)).toEqual(["one", "two", "three"]);
  expect(texts.at(-1)).toMatchObject({ createdAt: NOW, expiresAt: NOW + 10 * MINUTE_MS });
  expect(await bringBackFromFuture(NOW)).toEqual([]);
});

test("an own text that has left since the clock is right comes back with them, and keeps its end", async () => {
  const write = (body: string, createdAt: number) => {
    const message = { id: body, chatId: "ana", direction: "out", body, createdAt } as const;
    const job = { jobId: body, msgId: body, recipientOrvelId: "ana", recipientPubkeyB64: "key" };
    const text = { ...message, deliveryStatus: "pending" } as const;
    return saveMessage(text, { ...job, payload: "{}", kind: "direct" }, "end");
  };
  const leave = (msgId: string, expiresAt: number) =>
    endOutboxJob({ jobId: msgId, msgId, recipientOrvelId: "ana" }, msgId, "sent", { expiresAt });
  const now = Date.now();
  await write("ahead", now + 180 * MINUTE_MS);
  await write("right", now);
  // This end is by the right clock. Had the 180 minutes come off it as well, it would lie 170
  // minutes in the past.
  await leave("right", now + 10 * MINUTE_MS);
  expect(await bringBackFromFuture(now)).toEqual(["ana"]);
  const [ahead, right] = await loadMessagesByChat("ana");
  expect([ahead?.body, right?.body]).toEqual(["ahead", "right"]);
  expect(right).toMatchObject({ createdAt: now, expiresAt: now + 10 * MINUTE_MS });
  // The one job left is that of `ahead`; its time has to come back too, or later jobs would wait
  // behind it.
  expect((await loadOutboxJobs()).map(({ createdAt }) => createdAt <= Date.now())).toEqual([true]);
});
