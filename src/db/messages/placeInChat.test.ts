/*
 * Stores texts in the order in which they arrive, then reads the chat back and compares the order
 * of the bodies with that of writing. The cases go through the rules for a stored time: below the
 * newest, between texts of the same sender, above what other members wrote later, and at a former
 * place when something is sent once more. Each case has a chat of its own, and most put its name
 * into the ids, as a known id would keep the time it has. The relay clock is shared state, so the
 * cases that shift it set it back at their end.
 */
import { expect, test, vi } from "vitest";
import { insertReceivedMessage, loadMessagesByChat, saveMessage } from "@/db/local";
import { inOwnTime, learnRelayTime } from "@/net/relayClock";
import type { ArrivingMessage, FormerPlace, Message } from "@/types/message";
import { DAY_MS } from "@/utils/durations";

const NOW = Date.now();
const MINUTE_MS = 60_000;

// The user's own text stands two minutes ahead, so "one" and "four" are put 64 ms apart below it,
// at 120064 and 120128 ms after NOW. "two" then takes the middle, 120096, and "three" the middle
// of what is left, 120112.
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
    // A minute back is more than the five seconds after which a text counts as having waited.
    // Without that, "2" would be put below "5"; so it is compared with what ana sent later, and
    // keeps its own time just before "3".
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

// Times are in minutes, and 100 is now. At 30.2 the text seems 12 seconds newer than "3", but that
// is within the error of 30 seconds, so it goes just above "3". At 35 the difference is too large,
// and it stays below. A time of 900 is cut to that of arrival, and -1e6 is beyond the 60 days for
// repeats, so that one gets no former place.
test.each<[string, FormerPlace, string[]]>([
  ["by its time", { writtenAt: 25, after: null }, ["1", "ben", "lost", "3"]],
  ["by the text before it", { writtenAt: 30.2, after: "1" }, ["1", "ben", "lost", "3"]],
  ["below what had left by then", { writtenAt: 35, after: "1" }, ["1", "ben", "3", "lost"]],
  ["not above that", { writtenAt: 0, after: "1" }, ["1", "lost", "ben", "3"]],
  ["by nobody else's text", { writtenAt: 90, after: "ben" }, ["1", "ben", "3", "lost"]],
  ["not in the future", { writtenAt: 900, after: null }, ["1", "ben", "3", "lost"]],
  ["not long ago", { writtenAt: -1e6, after: null }, ["1", "ben", "3", "lost"]],
])("what is sent once more has its former place: %s", async (name, { writtenAt, after }, texts) => {
  const at = (minute: number) => NOW + (minute - 100) * MINUTE_MS;
  const write = (id: string, minute: number, senderId = "ana"): ArrivingMessage => ({
    id: `${name} ${id}`,
    chatId: name,
    direction: "in",
    senderId,
    body: id,
    createdAt: at(minute),
  });
  for (const one of [write("1", 10), write("ben", 20, "ben"), write("3", 30)]) {
    await insertReceivedMessage(one, false, undefined, "end");
  }
  const formerPlace = { writtenAt: at(writtenAt), after: after && `${name} ${after}` };
  const lost = { ...write("lost", 100), formerPlace };
  await insertReceivedMessage(lost, false, undefined, "end");
  const stored = await loadMessagesByChat(name);
  expect(stored.map(({ body }) => body)).toEqual(texts);
  expect(stored.every(({ createdAt }) => createdAt <= Date.now())).toBe(true);
});

// "4" and "7" come without a former place. The repeats have to fit in by when they were written,
// not by when they came: "2" goes between "1" and "4" though it arrives last but one.
test("what is sent once more keeps the order of writing, also beside what a backup has brought", async () => {
  const at = (minute: number) => NOW + (minute - 100) * MINUTE_MS;
  const write = (id: string, minute: number): Message => ({
    id: `order ${id}`,
    chatId: "order",
    direction: "in",
    senderId: "ana",
    body: id,
    createdAt: at(minute),
  });
  const repeat = (id: string, writtenAt: number, minute: number) => {
    const formerPlace = { writtenAt: at(writtenAt), after: null };
    return insertReceivedMessage({ ...write(id, minute), formerPlace }, false, undefined, "end");
  };
  await saveMessage(write("4", 40)); // from the backup
  await repeat("1", 10, 90);
  await repeat("5", 50, 91);
  await saveMessage(write("7", 95));
  await repeat("2", 20, 96);
  await repeat("6", 50.1, 97); // the one before it stands under the time at which it came
  const texts = (await loadMessagesByChat("order")).map(({ body }) => body);
  expect(texts).toEqual(["1", "2", "4", "5", "6", "7"]);
});

// Counted from minute 80, "1" and "2" stand at 0 and 64 ms, and "6" takes 128. What belongs
// between has to share that gap by halves: "3" gets 96, "4" 112 and "5" 120. "7" follows "6" at
// 192, far above "8".
test("late texts keep their order where a later one has found its place first", async () => {
  const at = (minute: number) => NOW + (minute - 100) * MINUTE_MS;
  const arrive = (id: string, writtenAt: number, minute: number) => {
    const text: Message = {
      ...{ id: `late ${id}`, chatId: "late", direction: "in", senderId: "ana", body: id },
      createdAt: at(minute),
    };
    const formerPlace = { writtenAt: at(writtenAt), after: null };
    return insertReceivedMessage({ ...text, formerPlace }, false, undefined, "end");
  };
  await arrive("1", 10, 80);
  await arrive("2", 11, 80);
  await arrive("8", 85, 85);
  await arrive("6", 79.9, 86);
  await arrive("3", 12, 87);
  await arrive("4", 13, 87);
  await arrive("7", 79.95, 88);
  await arrive("5", 14, 89);
  const texts = (await loadMessagesByChat("late")).map(({ body }) => body);
  expect(texts).toEqual(["1", "2", "3", "4", "5", "6", "7", "8"]);
});

test("what is sent once more stays above newer texts when the one before it has failed and was sent by hand", async () => {
  const arrive = (id: string, daysAgo: number, formerPlace: FormerPlace | null = null) => {
    const text = { id: `hand ${id}`, chatId: "hand", senderId: "ana", body: id } as const;
    const createdAt = NOW - daysAgo * DAY_MS;
    const message = { ...text, direction: "in", createdAt, formerPlace } as const;
    return insertReceivedMessage(message, false, undefined, "end");
  };
  await arrive("3", 3);
  await arrive("1", 2); // by hand
  // The text named as the one before it was sent seven days after this one was written, far beyond
  // the 12 hours allowed, so it doesn't count as a lower limit. If it did, "2" would end up below
  // "1".
  await arrive("2", 1, { writtenAt: NOW - 9 * DAY_MS, after: "hand 1" });
  const texts = (await loadMessagesByChat("hand")).map(({ body }) => body);
  expect(texts).toEqual(["2", "3", "1"]);
});

test("a text that is sent once more finds its place while a relay lies about the time", async () => {
  const relaySays = (now: number) =>
    learnRelayTime(JSON.stringify({ error: "stale_signature", now }));
  // More than the 60 days for repeats: by relay time alone, "1" would be too old to get its place
  // back. The earlier of both clocks decides.
  relaySays(Date.now() + 70 * DAY_MS);
  const arrive = (id: string, minutesAgo: number, writtenAgo?: number) => {
    const at = (ago: number) => Date.now() - ago * MINUTE_MS;
    const text = { id: `lie ${id}`, chatId: "lie", senderId: "ana", body: id } as const;
    const formerPlace =
      writtenAgo === undefined ? undefined : { writtenAt: at(writtenAgo), after: null };
    // With the relay 70 days ahead, this is a time 70 days ago. The search for neighbours has to
    // reach back by that difference too, or it would miss "2" and "3".
    const createdAt = inOwnTime(at(minutesAgo));
    const message = { ...text, direction: "in", createdAt, formerPlace } as const;
    return insertReceivedMessage(message, false, undefined, "end");
  };
  await arrive("2", 20);
  await arrive("3", 10);
  await arrive("1", 0, 30);
  relaySays(Date.now());
  const texts = (await loadMessagesByChat("lie")).map(({ body }) => body);
  expect(texts).toEqual(["1", "2", "3"]);
});

// In the first case the phone's clock falls back an hour and the relay's stays right; in the
// second the phone is right and the relay is 70 days ahead.
test.each([
  ["after the clock was put back", -60 * MINUTE_MS, 60 * MINUTE_MS],
  ["while a relay lies about the time", 0, 70 * DAY_MS],
])("texts of a group keep their order %s", async (name, clockAheadMs, relayAheadMs) => {
  const write = (id: string, senderId: string, createdAt: number): Message => ({
    ...{ id: `${name} ${id}`, chatId: name, direction: "in", senderId, body: id, createdAt },
  });
  const arrive = (message: Message) => insertReceivedMessage(message, false, undefined, "end");
  const clock = vi.spyOn(Date, "now").mockReturnValue(NOW);
  await arrive(write("1", "ana", NOW - 2 * MINUTE_MS));
  await arrive(write("2", "ben", NOW - MINUTE_MS));
  clock.mockReturnValue(NOW + clockAheadMs);
  const now = NOW + clockAheadMs + relayAheadMs;
  learnRelayTime(JSON.stringify({ error: "stale_signature", now }));
  for (const number of [3, 5, 4, 6]) {
    // Has to come after both clocks are set, as it converts by their difference. The result lies
    // an hour or 70 days before "1" and "2", yet the text belongs below them.
    const sentAt = inOwnTime(NOW - MINUTE_MS + number * 1_000);
    await arrive(write(String(number), number % 2 ? "ana" : "ben", sentAt));
  }
  const own = { ...write("7", "", Date.now()), direction: "out", senderId: null } as const;
  await saveMessage(own, undefined, "end");
  const texts = (await loadMessagesByChat(name)).map(({ body }) => body);
  // Still under the mocked clock, so that both clocks agree again. This and the restoring come
  // before the check, so that a failure doesn't leave them shifted.
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: Date.now() }));
  clock.mockRestore();
  expect(texts).toEqual(["1", "2", "3", "4", "5", "6", "7"]);
});
