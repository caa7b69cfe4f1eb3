/*
 * Lets senders arrive without ever finishing, and checks how long a later group message is held up
 * by them. The arrivals live in a map of the module, so those that never leave are still there in
 * the next test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { locks } from "@/utils/locks";
import { addArrival, afterEarlier } from "./inHand";
import type { ReceivedEnvelope } from "./readInSession";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const arrive = (senderId: string, createdAt: number) =>
  addArrival(locks.sessionWith(senderId), { envelope: { createdAt } } as ReceivedEnvelope);

/** What was written at that time, once everything earlier is there or given up. */
function wait(senderId: string, createdAt: number, done: string[]) {
  const { leave } = arrive(senderId, createdAt);
  void afterEarlier(locks.sessionWith(senderId), createdAt).then(() => {
    done.push(senderId);
    leave();
  });
}

test("a hundred senders that hang hold up a group for seconds only, and its order holds", async () => {
  for (let i = 0; i < 100; i++) arrive(`stranger ${i}`, i);
  const done: string[] = [];
  wait("Cleo", 300, done);
  wait("Anna", 200, done);
  await vi.advanceTimersByTimeAsync(4_000);
  expect(done).toEqual([]);
  // Three strangers use up 5 s each. At 15 s the limit for the whole wait is reached, and the
  // other 97 are given up at once. Anna goes before Cleo, though she arrived after, because 200 is
  // earlier than 300.
  await vi.advanceTimersByTimeAsync(12_000);
  expect(done).toEqual(["Anna", "Cleo"]);
});

test("nobody waits for a sender who has to rest", async () => {
  // The strangers from before were all marked as stuck, so Anna waits for Eve alone.
  const { letOthersPass } = arrive("Eve", 100);
  const done: string[] = [];
  wait("Anna", 200, done);
  await vi.advanceTimersByTimeAsync(100);
  expect(done).toEqual([]);
  letOthersPass();
  await vi.advanceTimersByTimeAsync(0);
  expect(done).toEqual(["Anna"]);
});
