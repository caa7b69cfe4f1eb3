import { expect, test } from "vitest";
import { insertReceivedMessage, loadMessagesByChat, saveMessage } from "@/db/local";
import type { Message } from "@/types/message";

const NOW = Date.now();
const MINUTE_MS = 60_000;

test("a late text stands between those its sender wrote before and after it, whatever the clocks say", async () => {
  const write = (id: string, createdAt: number): Message => ({
    id,
    chatId: "ben",
    direction: "in",
    senderId: "ben",
    body: id,
    createdAt,
  });
  const own = { ...write("own", NOW + 2 * MINUTE_MS), direction: "out", senderId: null } as const;
  await insertReceivedMessage(write("zero", NOW), false, undefined, "end");
  await saveMessage(own, undefined, "end"); // by a clock that is fast
  await insertReceivedMessage(write("one", NOW + 10), false, undefined, "end");
  await insertReceivedMessage(write("four", NOW + 40), false, undefined, "end");
  await insertReceivedMessage(write("two", NOW + 20), false, undefined, "late");
  await insertReceivedMessage(write("three", NOW + 30), false, undefined, "late");
  const texts = (await loadMessagesByChat("ben")).map(({ body }) => body);
  expect(texts).toEqual(["zero", "own", "one", "two", "three", "four"]);
});

test("what has waited stands above what others wrote after it, though that came first", async () => {
  for (const number of [1, 3, 5, 2, 4, 6]) {
    const message: Message = {
      id: `text ${number}`,
      chatId: "group",
      direction: "in",
      senderId: number % 2 ? "ana" : "ben",
      body: `${number}`,
      createdAt: NOW - MINUTE_MS + number,
    };
    await insertReceivedMessage(message, false, undefined, "end");
  }
  const texts = (await loadMessagesByChat("group")).map(({ body }) => body);
  expect(texts).toEqual(["1", "2", "3", "4", "5", "6"]);
});
