import { expect, test } from "vitest";
import { bringBackFromFuture, loadMessagesByChat, saveMessage } from "@/db/local";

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
  expect(await bringBackFromFuture(NOW)).toEqual(["ben"]);
  const texts = await loadMessagesByChat("ben");
  expect(texts.map(({ body }) => body)).toEqual(["one", "two", "three"]);
  expect(texts.at(-1)).toMatchObject({ createdAt: NOW, expiresAt: NOW + 10 * MINUTE_MS });
  expect(await bringBackFromFuture(NOW)).toEqual([]);
});
