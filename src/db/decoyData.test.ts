/*
 * Runs the decoy profile's store against a secure store whose reads and writes are made to fail or
 * hang. `resetDecoyCache` plays the part of a restart: it empties memory, so the next call has to
 * go by the stored blob and the file name. Both are cleared before each test, and faults and
 * timers are put back after it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setFault } from "@/platform/faults";
import { userLocale } from "@/runtime/services";
import { ss } from "@/utils/secureStore";
import {
  changeDecoy,
  decoyChange,
  getOrCreateDecoyBlob,
  isDecoyLast,
  noteDecoyLeft,
  noteDecoyOpened,
  resetDecoyCache,
} from "./decoyData";
import { forgetLastOpened, nameOwn } from "./decoyData/lastOpened";

const ITEM = "orvel.duress.decoy.v1";
const MINUTE_MS = 60_000;

beforeEach(async () => {
  resetDecoyCache();
  await ss.delete(ITEM);
  await forgetLastOpened();
});
afterEach(() => {
  vi.useRealTimers();
  setFault("secureStore.getItem", null);
  setFault("secureStore.setItem", null);
});

test("the invented profile is made once, in the app's language, and kept", async () => {
  userLocale.register(async () => "it");
  // Both calls wait for the one promise in `opening`, so they get the same object and not two
  // invented profiles.
  const [blob, again] = await Promise.all([getOrCreateDecoyBlob(), getOrCreateDecoyBlob()]);
  expect(again).toBe(blob);
  const lists = blob.contacts.map(({ orvelId }) => blob.messagesByChat[orvelId] ?? []);
  expect(lists.map((list) => list.length)).toEqual([3, 3, 3, 3, 3]);
  expect(lists[3]?.[0]?.body).toContain("Caffè");
  expect(lists[0]?.[2]?.id).toBe("decoy-0-2");
  const meetings = blob.contacts.map(({ addedAt }) => addedAt);
  expect(blob.identity.createdAt).toBeLessThan(Math.min(...meetings));

  // People write when they are awake, and answer soon, at no round time.
  for (const times of lists.map((list) => list.map(({ createdAt }) => createdAt))) {
    const gaps = times.slice(1).map((time, line) => time - (times[line] ?? 0));
    expect(Math.min(...gaps)).toBeGreaterThan(0);
    expect(Math.max(...gaps)).toBeLessThan(15 * MINUTE_MS);
    // The earliest possible line is in the second chat: its last one is written from 10:00 on, and
    // two gaps of up to 14 minutes before it give 9:32.
    expect(times.every((time) => time < Date.now() && new Date(time).getHours() >= 9)).toBe(true);
  }
  // The third line is the newest and has no gap taken off. Its start is a whole minute, so the
  // remainder is just the random part that `timesOf` adds.
  expect(new Set(lists.map((list) => (list[2]?.createdAt ?? 0) % MINUTE_MS)).size).toBe(5);

  // Each change spreads the ones already in memory, so the second keeps the first.
  await Promise.all([changeDecoy("a", 1), changeDecoy("b", 2)]);
  resetDecoyCache();
  expect([await decoyChange("a"), await decoyChange("b")]).toEqual([1, 2]);
  expect((await getOrCreateDecoyBlob()).identity).toEqual(blob.identity);
});

test("a stored profile outlives a failed read", async () => {
  const { identity } = await getOrCreateDecoyBlob();
  resetDecoyCache();
  setFault("secureStore.getItem", "fail");
  // This makes another profile, in memory only: after the failed read `storable` is false, and
  // `write` leaves the stored blob alone, also for the change that follows.
  await getOrCreateDecoyBlob();
  await changeDecoy("a", 1);
  setFault("secureStore.getItem", null);
  resetDecoyCache();
  expect((await getOrCreateDecoyBlob()).identity).toEqual(identity);
});

test("that it was opened last is known at the next start, though the store failed for a moment", async () => {
  expect(await isDecoyLast()).toBe(false);
  expect(await ss.get(ITEM)).toBeNull(); // a phone without a decoy gets none
  setFault("secureStore.getItem", "fail");
  // Not awaited: `isLast` is set before the first wait, so the next line must hold while the store
  // still fails.
  const noting = noteDecoyOpened();
  expect(await isDecoyLast()).toBe(true);
  setTimeout(() => setFault("secureStore.getItem", null), 50);
  await noting;
  await changeDecoy("pin", "new");
  resetDecoyCache();
  expect(await isDecoyLast()).toBe(true);
  await noteDecoyLeft(["pin"]);
  resetDecoyCache();
  expect([await isDecoyLast(), await decoyChange("pin")]).toEqual([false, undefined]);
});

test("on a full disk no PIN waits for the store, and the next one after it tells the store again", async () => {
  await nameOwn();
  await noteDecoyOpened();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  setFault("secureStore.setItem", "fail");
  for (const note of [() => noteDecoyLeft([]), noteDecoyOpened, () => noteDecoyLeft([])]) {
    await note(); // without a timer
  }
  for (let n = 0; n < 8; n++) await vi.runAllTimersAsync();
  setFault("secureStore.setItem", null);
  // Memory already says that the own profile was last. Only `isLastSaved` being false makes this
  // call write again; otherwise the stored `isLast: true` would win at the next start.
  await noteDecoyLeft([]);
  resetDecoyCache();
  expect(await isDecoyLast()).toBe(false);
});

test("it is remembered without the store also where only a finger has opened the own profile", async () => {
  setFault("secureStore.setItem", "fail");
  await noteDecoyOpened().catch(() => {});
  resetDecoyCache();
  expect(await isDecoyLast()).toBe(true);
});

test("the own profile that was opened before it, on a store that hangs, doesn't end it", async () => {
  let answer = () => {};
  const answering = new Promise<void>((resolve) => {
    answer = resolve;
  });
  setFault("secureStore.getItem", async (work) => {
    await answering;
    return work();
  });
  // The second call raises `openings` while the first still waits for its read, so the first finds
  // a newer number and returns without a change.
  const notes = [noteDecoyLeft([]), noteDecoyOpened()];
  answer();
  await Promise.all(notes);
  resetDecoyCache();
  expect(await isDecoyLast()).toBe(true);
});
