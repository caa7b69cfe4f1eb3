/*
 * Checks `choosePin` against the real stores: which PINs it refuses because of a decoy, and what
 * happens to the attempts once it succeeds. The short decoy is written directly to the config, as
 * the choice of a PIN here starts from one already stored.
 */
import { afterEach, expect, test } from "vitest";
import { noteDecoyOpened } from "@/db/decoyData";
import { loadAttemptsState, saveAttemptsState } from "@/store/lock/attempts";
import { judgePin } from "@/store/lock/judgePin";
import { readPanicConfig, updatePanicConfig } from "@/store/lock/panicConfig";
import { DURESS_PIN_SALT, hashPinWithSalt, hasStoredPIN, setPIN } from "@/store/lock/pin";
import { usePreferences } from "@/store/preferences";
import { choosePin } from "./choosePin";

/** As earlier versions stored it. */
const chooseShortDecoyPin = async (pin: string, duressPin = true) =>
  updatePanicConfig({ duressPin, pinHash: await hashPinWithSalt(pin, DURESS_PIN_SALT) });

// The preferences store is shared between the tests, and `choosePin` skips the decoy check under
// duress.
afterEach(() => usePreferences.getState().setDuress(false));

test("no PIN begins with a decoy's of four digits: the lock would open that one first", async () => {
  await chooseShortDecoyPin("1234");
  expect(await choosePin("123456")).toBe("lockConfig.beginsAsDecoy");
  expect(await hasStoredPIN()).toBe(false);
  expect(await choosePin("654321")).toBeNull();

  // The same digits are accepted once the decoy is off, at the price of its stored hash.
  await chooseShortDecoyPin("1234", false);
  expect(await choosePin("123456")).toBeNull();
  expect((await readPanicConfig()).pinHash).toBeUndefined(); // it can't be switched on again
});

test("beside an own PIN of four digits the decoy keeps the PIN that opens it", async () => {
  await setPIN("1234");
  await chooseShortDecoyPin("4321");
  await noteDecoyOpened();
  // Under duress the refusal comes from storing the PIN, not from the clash check.
  await usePreferences.getState().setDuress(true);
  expect(await choosePin("222222")).toBe("failures.unknown");
  expect(await judgePin("4321")).toBe("decoy");
});

test("what was typed wrong before a new PIN brings nobody nearer to the wipe", async () => {
  await setPIN("111111");
  await saveAttemptsState({ count: 4, lockedUntilMs: null, sinceOpened: 4 });
  expect(await choosePin("222222")).toBeNull();
  expect(await loadAttemptsState()).toMatchObject({ count: 0, sinceOpened: 0 });
});
