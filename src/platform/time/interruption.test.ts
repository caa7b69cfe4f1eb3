/*
 * Drives a wipe with fake timers to check what fails at once, what may finish and what is given
 * up.
 */
import { afterEach, expect, test, vi } from "vitest";
import { InterruptedError, interruptAll, interruptible, storageCall } from "./interruption";

afterEach(() => {
  vi.useRealTimers();
});

const never = () => new Promise<never>(() => {});

test("work of before ends: what is being written lands first, and what it tries next fails", async () => {
  vi.useFakeTimers();
  const done: string[] = [];
  const write = (name: string, ms = 0, givesBack = false) =>
    storageCall(async () => {
      await new Promise((resolve) => setTimeout(resolve, ms));
      done.push(name);
    }, givesBack);
  const work = (async () => {
    try {
      // Already running when the wipe begins, so it lands at 20 ms. "next" is then refused before
      // its work starts, and control passes to `finally`.
      await write("begun", 20);
      await write("next");
    } finally {
      await write("given back", 20, true);
      await write("after that").catch(() => {});
    }
  })();
  const outcomes = Promise.allSettled([work, interruptible(never), storageCall(never, false)]);

  const ended = interruptAll();
  // The limit for storage calls is 1,000 ms; 1,100 goes past it.
  await vi.advanceTimersByTimeAsync(1_100); // for the call that hangs
  await ended;
  const interrupted = { status: "rejected", reason: new InterruptedError() };
  expect(await outcomes).toEqual([interrupted, interrupted, interrupted]);
  expect(done).toEqual(["begun", "given back"]);

  // The wipe has lowered its flag again, so new calls run as usual.
  const later = write("of a new life");
  await vi.advanceTimersByTimeAsync(1);
  await later;
  expect(done).toContain("of a new life");
});
