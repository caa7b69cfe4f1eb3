/*
 * Checks what the preferences store shows and what it writes, across starts, storage faults and
 * duress mode. Tests get fresh modules from `startApp` over one phone folder, so module variables
 * begin empty while stored items stay; the record is deleted before each test. `setFault` makes
 * the secure store fail, hang or wait, and `stored` reads the record past the store under test, so
 * shown and kept values are compared separately.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { phoneFolder } from "@/platform/storage/phoneFolder.node";

const ITEM = "orvel.preferences.v1";
process.env.PHONE_FOLDER = phoneFolder(); // one phone for every start below

/** The modules as they are after a start of the app; the secure store keeps its items. */
async function startApp() {
  // The store holds its unsaved changes and retry state in module variables, so it takes fresh
  // modules to act as after a restart. The imports must follow the reset, else they would return
  // the old instances.
  vi.resetModules();
  const { setFault } = await import("@/platform/faults");
  const { ss } = await import("@/utils/secureStore");
  const { usePreferences } = await import("./preferences");
  // A missing item reads as null, so `toBeNull` below means that there is no record.
  const stored = async () => JSON.parse((await ss.get(ITEM)) ?? "null");
  return { setFault, ss, stored, preferences: usePreferences.getState, usePreferences };
}

beforeEach(async () => {
  await (await startApp()).ss.delete(ITEM);
});
afterEach(() => vi.useRealTimers());

test("a stored record lies over the defaults, without what nobody could use", async () => {
  const { ss, preferences } = await startApp();
  // `mutedChats` has the wrong type and `mutedChannels` holds something other than texts.
  // `hydrate` and `duressActive` belong to the store's own state, where a stored value would
  // replace a method or turn duress mode on. `later` is known to neither side and is kept.
  const record = {
    themeDark: false,
    mutedChats: "x",
    mutedChannels: [{}],
    hydrate: 1,
    duressActive: true,
    later: 1,
  };
  await ss.set(ITEM, JSON.stringify(record));
  await preferences().hydrate();
  expect(preferences()).toMatchObject({
    themeDark: false,
    mutedChats: [],
    mutedChannels: [],
    hideCallIp: true,
    hydrated: true,
    duressActive: false,
    later: 1,
  });
});

test("a record that isn't JSON counts as defaults", async () => {
  const { ss, preferences } = await startApp();
  await ss.set(ITEM, "{broken");
  await preferences().hydrate();
  expect(preferences()).toMatchObject({ hydrated: true, appLockEnabled: false });
});

test.each(["fail", "hang"] as const)(
  "a store that %ss at first keeps the record, and changes go on top of it",
  async (fault) => {
    const { ss, preferences, setFault, stored } = await startApp();
    await ss.set(ITEM, JSON.stringify({ appLockEnabled: true, mutedChats: ["a"] }));
    vi.useFakeTimers();
    setFault("secureStore.getItem", fault);
    const hydrating = preferences().hydrate();
    // When reads fail at once, they are repeated after 1 s and 2 s more, and the next is due at 7
    // s, so at 5 s one is still scheduled. A hanging read must be given up within this time, or
    // the next line would never end.
    await vi.advanceTimersByTimeAsync(5_000);
    await hydrating;
    // No record has been read yet, so this ends without a write: the value shows, and waits in
    // `unsaved`.
    await preferences().set("readReceipts", true);
    expect(preferences()).toMatchObject({ hydrated: false, readReceipts: true });

    setFault("secureStore.getItem", null);
    // The pause between two reads is capped at 30 s, so one falls due in this span however often
    // the earlier ones failed.
    await vi.advanceTimersByTimeAsync(30_000);
    vi.useRealTimers();
    await vi.waitFor(async () => expect((await stored()).readReceipts).toBe(true));
    expect(preferences()).toMatchObject({ hydrated: true, appLockEnabled: true });
    expect(await stored()).toMatchObject({ appLockEnabled: true, mutedChats: ["a"] });
  },
);

test("a change that can't be stored is stored later, unless all is erased before", async () => {
  const { preferences, setFault, stored } = await startApp();
  await preferences().hydrate();
  vi.useFakeTimers();
  const changeInVain = async () => {
    setFault("secureStore.setItem", "fail");
    await preferences().set("hideCallIp", false);
    // Lifted at once, so that the retry finds a working store.
    setFault("secureStore.setItem", null);
  };
  await changeInVain();
  expect(await stored()).toBeNull();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await stored()).toMatchObject({ hideCallIp: false });

  await changeInVain();
  // The timer of the failed save still runs. It finds nothing unsaved after the reset, and so
  // doesn't bring the record back.
  await preferences().reset();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await stored()).toBeNull();
});

test("a change holds while it is being stored, also when the app is unlocked meanwhile", async () => {
  const { preferences, setFault, stored } = await startApp();
  await preferences().set("notifPreview", true);
  let store = () => {};
  const storing = new Promise<void>((resolve) => {
    // Holds the write open from `storing` until `store()` is called. Meanwhile the change is no
    // longer in `unsaved` and not yet in `saved`.
    setFault("secureStore.setItem", async (work) => {
      resolve();
      await new Promise<void>((go) => {
        store = go;
      });
      return work();
    });
  });
  const hiding = preferences().set("notifPreview", false);
  await storing;
  // Builds the shown values anew. The saved record still says true here; false shows because
  // `currentValues` lays `saving` over it.
  await preferences().setDuress(false);
  expect(preferences().notifPreview).toBe(false);
  store();
  await hiding;
  expect((await stored()).notifPreview).toBe(false);
});

test("changes at the same moment are all stored", async () => {
  const { preferences, stored } = await startApp();
  // The calls don't wait for each other. The turn that reads the record must lay the changes made
  // so far over it, instead of showing the defaults again.
  await Promise.all([
    preferences().set("readReceipts", true),
    preferences().hydrate(),
    preferences().set("themeDark", false),
    preferences().set("lockTimeoutMin", 5),
  ]);
  const changed = { readReceipts: true, themeDark: false, lockTimeoutMin: 5 };
  expect(preferences()).toMatchObject(changed);
  expect(await stored()).toMatchObject(changed);
});

test("duress mode masks the lists, saves nothing and leaves no trace", async () => {
  const { preferences, stored, usePreferences } = await startApp();
  await preferences().hydrate();
  await preferences().set("mutedChats", ["real"]);
  await preferences().set("leftGroupIds", ["group"]);
  const before = await stored();

  usePreferences.setState({ duressActive: true });
  await preferences().hydrate();
  expect(preferences()).toMatchObject({ mutedChats: [], leftGroupIds: ["group"] });
  await preferences().set("readReceipts", true);
  expect(preferences().readReceipts).toBe(true);
  expect(await stored()).toEqual(before);

  usePreferences.setState({ duressActive: false });
  // The masked lists stay on show until this builds the values anew from the real record.
  await preferences().hydrate();
  await preferences().set("themeDark", false);
  expect(await stored()).toEqual({ ...before, themeDark: false });
  expect(preferences()).toMatchObject({ mutedChats: ["real"], readReceipts: false });
});

test("a reset deletes the record, a restore changes what it names", async () => {
  const { preferences, stored } = await startApp();
  await preferences().set("language", "it");
  await preferences().reset();
  expect(preferences().language).toBe("en");
  expect(await stored()).toBeNull();
  await preferences().set("appLockEnabled", true);
  // "no" is not a boolean, so it is dropped and `themeDark` keeps its default; `appLockEnabled`
  // isn't named and keeps what was set.
  await preferences().restoreFrom({ language: "es", themeDark: "no" });
  expect(await stored()).toMatchObject({ language: "es", themeDark: true, appLockEnabled: true });
});
