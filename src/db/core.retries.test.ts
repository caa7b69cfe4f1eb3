/*
 * Runs the queue of `./core` against a faked `openDatabase` and a faked clock, so that the pauses
 * between tries can be checked to the millisecond without waiting for them. Each test makes the
 * opening or the work fail in its own way, and `timed` gives the duration and the outcome, with an
 * error turned into text. The connection and the fatal error are state of the module, so they are
 * reset before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { getDbFatalError, resetDbConnection, setActiveDbSlot, withDb } from "./core";

const openDatabase = vi.hoisted(() => vi.fn());
vi.mock("@/platform/sqlite", () => ({ openDatabase }));

const emptyDatabase = (): SqliteConnection => ({
  execute: async () => {},
  run: async () => ({ changes: 0 }),
  first: async () => null,
  all: async () => [],
  close: async () => {},
});

/** How long the call took on the faked clock, and how it ended. */
async function timed<T>(call: Promise<T>): Promise<{ ms: number; result: T | string }> {
  const start = Date.now();
  let ended: { ms: number; result: T | string } | undefined;
  void call
    .catch((error: Error) => `${error.name}: ${error.message}`)
    .then((result) => {
      ended = { ms: Date.now() - start, result };
    });
  // One round isn't enough: a retry sets its timer only after the try before it has failed, which
  // can take real I/O. `setImmediate` isn't among the faked functions and lets that I/O come
  // through.
  while (!ended) {
    await new Promise(setImmediate); // the file system takes real time
    await vi.runAllTimersAsync();
  }
  return ended;
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  resetDbConnection();
  openDatabase.mockReset().mockImplementation(async () => emptyDatabase());
});

const failTimes = (times: number, message: string) => {
  let failures = 0;
  return async () => {
    if (failures++ < times) throw new Error(message);
    return "done";
  };
};

// The pauses grow by 100 ms up to 500: 100 + 200 + 300 + 400 + 11 × 500 = 6500 ms for 15 failures.
// The 16th try either succeeds or gives up without another pause.
test.each([
  { times: 15, ms: 6_500, result: "done" },
  { times: 16, ms: 6_500, result: "DbInitExhaustedError: NullPointerException" },
])("an opening that isn't ready $times times: $result", async ({ times, ms, result }) => {
  let failures = 0;
  openDatabase.mockImplementation(async () => {
    if (failures++ < times) throw new Error("NullPointerException");
    return emptyDatabase();
  });
  expect(await timed(withDb(() => "done"))).toEqual({ ms, result });
  expect(getDbFatalError()).toBeNull();
  // Giving up isn't remembered as fatal, so the next call may open again, and at once.
  expect(await timed(withDb(() => "next"))).toEqual({ ms: 0, result: "next" });
});

// The pauses are 80 ms times the try: 80 + 160 + 240 = 480. A fourth failure is final and adds
// none, and an error that a new connection can't cure isn't retried.
test.each([
  { message: "Access to closed resource", times: 1, ms: 80, result: "done" },
  { message: "Error code 5: database is locked", times: 3, ms: 480, result: "done" },
  { message: "NativeDatabase", times: 4, ms: 480, result: "Error: NativeDatabase" },
  { message: "constraint failed", times: 1, ms: 0, result: "Error: constraint failed" },
])(
  "work that fails $times times with '$message': $result",
  async ({ message, times, ms, result }) => {
    expect(await timed(withDb(failTimes(times, message)))).toEqual({ ms, result });
  },
);

test("calls run in order, also after one that failed", async () => {
  const order: number[] = [];
  const first = withDb(async () => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    order.push(1);
    throw new Error("no");
  });
  // Queued before the first has failed: the queue must swallow that error, or this work would
  // never run.
  const second = withDb(() => void order.push(2));
  expect((await timed(first)).result).toBe("Error: no");
  await second;
  expect(order).toEqual([1, 2]);
});

test("only a wrong key stays, until the database is restarted", async () => {
  openDatabase.mockRejectedValueOnce(new Error("out of memory"));
  expect((await timed(withDb(() => "done"))).result).toBe("Error: out of memory");
  expect((await timed(withDb(() => "done"))).result).toBe("done");
  resetDbConnection();
  openDatabase.mockRejectedValueOnce(new Error("file is not a database"));
  // The mock rejects only once, so the second round fails because of the remembered error, not
  // because of another opening.
  for (let i = 0; i < 2; i++) {
    expect((await timed(withDb(() => "done"))).result).toMatch("DbKeyMismatchError");
  }
  resetDbConnection();
  expect((await timed(withDb(() => "done"))).result).toBe("done");
});

test("work doesn't start when another profile becomes the active one while its database opens", async () => {
  openDatabase.mockImplementationOnce(async () => {
    setActiveDbSlot("next");
    return emptyDatabase();
  });
  const work = vi.fn();
  // The profile is checked again between the opening and the work, which is where this call ends.
  expect((await timed(withDb(work))).result).toMatch("ProfileChangedError");
  expect(work).not.toHaveBeenCalled();
});
