/*
 * Runs the PIN, the count of wrong tries and the panic settings against the secure store, and
 * reads the raw items to see what was really written. Each test starts from clearPIN, which
 * empties the three PIN items but not the attempts or the panic settings, so the tests that need
 * those write their own. A fault on setItem makes the storage fail or hang, and is lifted after
 * each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sha256 } from "@/crypto/primitives";
import { setFault } from "@/platform/faults";
import { toHex, utf8 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import {
  cooldownMsForCount,
  countWrongPin,
  formatCooldown,
  loadAttemptsState,
  NO_ATTEMPTS,
  needCountedTry,
  resetAttempts,
  saveAttemptsState,
} from "./attempts";
import { activeDuressHash, readPanicConfig, updatePanicConfig } from "./panicConfig";
import {
  clearPIN,
  DURESS_PIN_SALT,
  getStoredPinLength,
  hashPinWithSalt,
  hasStoredPIN,
  setPIN,
  verifyPIN,
  verifyPinWithSalt,
} from "./pin";

const [HASH, SALT, LENGTH] = ["orvel.pin.hash", "orvel.pin.salt.v2", "orvel.pin.len.v1"] as const;
const ATTEMPTS = "orvel.lock.attempts.v1";

beforeEach(clearPIN);
afterEach(() => {
  setFault("secureStore.setItem", null);
  vi.useRealTimers();
});

test("only the PIN that was set is right", async () => {
  expect(await verifyPIN("123456")).toBe(false);
  // With no hash there is nothing to compare, so verifyPIN returns before it looks for a salt.
  expect(await ss.get(SALT)).toBeNull();
  await setPIN("123456");
  expect(await verifyPIN("123456")).toBe(true);
  expect(await verifyPIN("123457")).toBe(false);
  expect(await getStoredPinLength()).toBe(6);
  expect(await ss.get(HASH)).toMatch(/^a4:.{44}$/);
  await expect(setPIN("12345")).rejects.toThrow("unsupported PIN length: 5 (must be 4 or 6)");
  await clearPIN();
  expect(await hasStoredPIN()).toBe(false);
});

test("a salt that can't be read makes no PIN wrong, and no other takes its place", async () => {
  await setPIN("1234");
  const salt = await ss.get(SALT);
  await ss.delete(SALT);
  await expect(verifyPIN("1234")).rejects.toThrow();
  await ss.set(SALT, salt ?? "");
  expect(await verifyPIN("1234")).toBe(true);
});

test("an old hash still opens, and becomes one of today", async () => {
  // This hash has none of the known prefixes, so formOf gives null and it is compared as plain
  // SHA-256 in hex. The right PIN then goes through setPIN, which also makes the salt that is
  // still missing here.
  await ss.set(HASH, toHex(sha256(utf8("brumelost:tev:k8:4321"))));
  expect(await verifyPIN("1111")).toBe(false);
  expect(await verifyPIN("4321")).toBe(true);
  expect(await ss.get(HASH)).toMatch(/^a4:/);
  expect(await ss.get(LENGTH)).toBe("4");
  expect(await verifyPIN("4321")).toBe(true);
});

test("the decoy's PIN has a hash of its own", async () => {
  const pinHash = await hashPinWithSalt("000000", DURESS_PIN_SALT);
  expect(await verifyPinWithSalt("000000", DURESS_PIN_SALT, pinHash)).toBe(true);
  expect(await verifyPinWithSalt("000001", DURESS_PIN_SALT, pinHash)).toBe(false);
  // Both calls read, merge and write the same item. Unless they took turns, the later write would
  // drop the fields of the other.
  await Promise.all([
    updatePanicConfig({ pinHash, pinLength: 6, duressPin: true }),
    updatePanicConfig({ autoWipe: true }),
  ]);
  expect(await readPanicConfig()).toMatchObject({ pinHash, autoWipe: true, gesture: "off" });
  await updatePanicConfig({ duressPin: false });
  expect(activeDuressHash(await readPanicConfig())).toBeNull();
  await ss.set("orvel.panic.v1", "{");
  await expect(readPanicConfig()).rejects.toThrow();
});

test("waits grow, and no clock makes them longer", async () => {
  const waits = [4, 5, 6, 7, 8, 20].map((n) => formatCooldown(cooldownMsForCount(n) / 1000));
  expect(waits).toEqual(["0:00", "0:30", "1:00", "5:00", "15:00", "15:00"]);
  const later = Date.now() + 86_400_000;
  // Five wrong tries earn 30 seconds, so an end that is a day away is cut to now + 30_000.
  await ss.set(ATTEMPTS, JSON.stringify({ count: 5, lockedUntilMs: later }));
  const now = Date.now();
  const corrected = { count: 5, lockedUntilMs: now + 30_000, sinceOpened: 0 };
  expect(await loadAttemptsState(now)).toEqual(corrected);
  // 20 seconds later the end is still the first one, not now + 50_000: loading again doesn't begin
  // the wait anew.
  expect(await loadAttemptsState(now + 20_000)).toEqual(corrected);
});

test("slips before a right PIN don't come back with the next start, though the storage fails or hangs", async () => {
  const stored = async () => JSON.parse((await ss.get(ATTEMPTS)) ?? "");
  const slips = { ...NO_ATTEMPTS, count: 4, sinceOpened: 4 };
  await saveAttemptsState(slips);
  // The fault lifts itself when it is first called, so one write fails and a repeated one gets
  // through.
  setFault("secureStore.setItem", async () => {
    setFault("secureStore.setItem", null);
    throw new Error("busy");
  });
  await resetAttempts();
  await expect.poll(stored).toEqual(NO_ATTEMPTS);

  await saveAttemptsState(slips);
  vi.useFakeTimers();
  setFault("secureStore.setItem", "hang");
  const isOpen = resetAttempts().then(() => true);
  await vi.advanceTimersByTimeAsync(1_000);
  // If resetAttempts were still waiting for the hanging write, the resolved false would win the
  // race.
  expect(await Promise.race([isOpen, Promise.resolve(false)])).toBe(true);
  setFault("secureStore.setItem", null);
  const slip = countWrongPin(NO_ATTEMPTS);
  await vi.advanceTimersByTimeAsync(10_000);
  await slip;
  await needCountedTry(); // comes after what was noted late
  expect(await stored()).toMatchObject({ count: 1, sinceOpened: 1 });
});
