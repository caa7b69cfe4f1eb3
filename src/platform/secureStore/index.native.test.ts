/*
 * Tests the secure store against a model of the Expo package and Android's key store that can lose
 * keys, fill its disk and hang. `phone` keeps memory and disk apart, so that `start` can load the
 * store anew from what the disk held at a given moment. Tests cause failures through `misses`,
 * `isFull` and `beforeReading`, which are reset before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";

interface Options {
  keychainService?: string;
}
/**
 * `key` is the number of the key that the value was written with. The item opens only while its
 * service still has that number.
 */
type Items = Map<string, { value: string; key: number }>;

/** The package over Android's key store. It keeps all items in one file, which each change writes anew. */
const phone = vi.hoisted(() => ({
  memory: new Map() as Items,
  disk: new Map() as Items,
  /** What was on the disk after each change. */
  states: [] as Items[],
  isFull: false,
  keys: new Map<string, number>(),
  keysMade: 0,
  /** For how many more times no key is found. */
  misses: 0,
  beforeReading: (_name: string): Promise<void> | void => {},
  commit(): boolean {
    if (phone.isFull) return false;
    // A copy, or later changes in memory would also alter the disk and the recorded states.
    phone.disk = new Map(phone.memory);
    phone.states.push(phone.disk);
    return true;
  },
  makeKey(service: string): number {
    // The service's earlier number is overwritten, so what was written with it can't be opened any
    // more.
    phone.keys.set(service, ++phone.keysMade);
    return phone.keysMade;
  },
  keyOf(service: string): number | undefined {
    if (phone.misses === 0) return phone.keys.get(service);
    // Each lookup uses up one miss. Infinity stays what it is, so that failure lasts until a test
    // ends it.
    phone.misses--;
    return undefined;
  },
  async getValueWithKeyAsync(name: string, { keychainService = "key_v1" }: Options) {
    await phone.beforeReading(name);
    // Those of its earlier versions have no service in their names.
    const item = phone.memory.get(`${keychainService}-${name}`) ?? phone.memory.get(name);
    if (!item) return null;
    if (phone.keyOf(keychainService) === item.key) return item.value;
    // One missed lookup is enough to lose the item, under both of its names.
    await phone.deleteValueWithKeyAsync(name, { keychainService });
    return null;
  },
  async setValueWithKeyAsync(
    value: string | null,
    name: string,
    { keychainService = "key_v1" }: Options,
  ) {
    const item = `${keychainService}-${name}`;
    if (value === null) {
      phone.memory.delete(item);
      if (!phone.commit()) throw new Error("Could not write a null value to SecureStore");
      return;
    }
    let key = phone.keyOf(keychainService);
    if (key === undefined) {
      // With `misses` at 1 the lookup has used it up, and a new key replaces the one that was
      // there. At 2 one is left, and the write fails.
      if (phone.misses > 0) throw new Error("Could not encrypt the value for SecureStore");
      key = phone.makeKey(keychainService);
    }
    phone.memory.set(item, { value, key });
    phone.commit(); // the package doesn't ask how it went
  },
  async deleteValueWithKeyAsync(name: string, { keychainService = "key_v1" }: Options) {
    // The filter does the deleting, under both names. If neither was there, nothing is written.
    const found = [`${keychainService}-${name}`, name].filter((item) => phone.memory.delete(item));
    if (found.length > 0 && !phone.commit()) throw new Error("Could not delete the item");
  },
}));
vi.mock("expo", () => ({ requireNativeModule: () => phone }));
vi.mock("expo-secure-store", () => ({
  AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY: 3,
  getItemAsync: phone.getValueWithKeyAsync,
  setItemAsync: (name: string, value: string, options: Options) =>
    phone.setValueWithKeyAsync(value, name, options),
  deleteItemAsync: phone.deleteValueWithKeyAsync,
}));

const KEY = "orvel.slot_1.dbEncKey.b64";

/**
 * Like a new start of the app: memory is what the disk held, and the modules have forgotten what
 * they knew. The keys stay, as they aren't part of the disk here.
 */
async function start(disk: Items = phone.disk) {
  phone.memory = new Map(disk);
  vi.resetModules();
  return (await import("./index.native")).secureStore;
}

beforeEach(() => {
  // `keysMade` goes on counting, so that no key of a later test gets an earlier one's number.
  Object.assign(phone, { disk: new Map(), states: [], isFull: false, keys: new Map(), misses: 0 });
  phone.beforeReading = () => {};
});

test("an item that a full disk doesn't take isn't stored", async () => {
  const secureStore = await start();
  await secureStore.setItem("attempts", "1");
  phone.isFull = true;
  // In the model only writing null reports a full disk in these words; writing a value says
  // nothing.
  await expect(secureStore.setItem("attempts", "2")).rejects.toThrow("Could not write");
  phone.isFull = false;
  await secureStore.setItem("attempts", "3");
  expect(phone.disk.get("key_v1-attempts")?.value).toBe("3");
});

test("while the key store fails nothing is lost, and nobody is told that there is nothing", async () => {
  const before = await start();
  await before.setItem("orvel.pin.hash", "a4:");
  await before.setItem(KEY, "key");

  const secureStore = await start();
  phone.misses = Number.POSITIVE_INFINITY;
  for (const name of ["orvel.pin.hash", KEY]) {
    await expect(secureStore.getItem(name)).rejects.toThrow();
  }
  phone.misses = 1; // a new key could be made now, in place of the one that isn't found
  await secureStore.setItem("orvel.preferences.v1", "{}");
  expect(await secureStore.getItem("orvel.pin.hash")).toBe("a4:");
  expect(await secureStore.getItem(KEY)).toBe("key");
});

test.each([
  ["one reading", () => Object.assign(phone, { misses: 1 })],
  ["good", () => phone.makeKey("key_v1")],
])("a profile's key that Android loses for %s comes back", async (_, lose) => {
  const before = await start();
  await before.setItem(KEY, "key");
  // The second round loses the key again, so the first rescue must not use up what the next one
  // needs.
  for (let time = 1; time <= 2; time++) {
    const secureStore = await start();
    phone.beforeReading = (name) => {
      if (name !== KEY) return;
      // Taken away before the loss, so that only the first reading of the key meets it.
      phone.beforeReading = () => {};
      lose();
    };
    expect(await secureStore.getItem(KEY)).toBe("key");
  }
});

test.each([
  ...["orvel.slotsList", "orvel.pin.hash", "orvel.pin.salt.v2", "orvel.pin.len.v1"],
  ...["orvel.panic.v1", "orvel.preferences.v1", "orvel.homeRelay", "orvel.homeRelay.slot_1"],
])("a moment's failure of the key store doesn't cost %s", async (item) => {
  await (await start()).setItem(item, "1");
  const secureStore = await start();
  // This one stays in place: every reading of the item misses its key again, not just the first.
  phone.beforeReading = (name) => {
    if (name === item) phone.misses = 1;
  };
  expect(await secureStore.getItem(item)).toBe("1");
  phone.beforeReading = () => {};
  await secureStore.deleteItem(item);
  expect(await secureStore.getItem(item)).toBeNull();
});

test("a profile's key of an earlier version is copied, and stays where it is", async () => {
  // The item stands under its bare name, as earlier versions wrote it. Keys made by the model
  // begin at 1, so 0 is never given twice.
  phone.keys.set("key_v1", 0);
  phone.disk = new Map([[KEY, { value: "key", key: 0 }]]);
  vi.useFakeTimers();
  try {
    const secureStore = await start();
    expect(await secureStore.getItem(KEY)).toBe("key");
    // Leaves time for anything put off, so that a late removal of the old item would show.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(phone.disk.get(KEY)?.value).toBe("key");
    // The old item can't answer now, so the value has to come from the copy.
    phone.memory.delete(KEY);
    expect(await secureStore.getItem(KEY)).toBe("key");
  } finally {
    vi.useRealTimers();
  }
});

test("wherever the phone dies, a changed or deleted key of a profile doesn't come back", async () => {
  const secureStore = await start();
  for (const value of ["1", "2"]) await secureStore.setItem(KEY, value);
  await secureStore.deleteItem(KEY);
  const found: (string | null)[] = [];
  // A copy of the list, since a store started from one state may write and add further states.
  for (const state of [...phone.states]) {
    const stored = await (await start(state)).getItem(KEY);
    found.push(stored);
    // The same moment with the main item lost. The answer may be what was stored then, or nothing,
    // but not an older value.
    const withoutItem = new Map([...state].filter(([item]) => item !== `key_v1-${KEY}`));
    expect([stored, null]).toContain(await (await start(withoutItem)).getItem(KEY));
  }
  // Drops repeats: null, "1", "1", "2", null becomes null, "1", "2", null. An old value that came
  // back would show as one more change.
  const changes = found.filter((value, i) => value !== found[i - 1]);
  expect(changes).toEqual([null, "1", "2", null]);
});

test("a profile's key is deleted at once, also while a reading hangs", async () => {
  const secureStore = await start();
  await secureStore.setItem(KEY, "key");
  // A reading that never ends; the deletion must not wait for it.
  phone.beforeReading = (name) => (name === KEY ? new Promise(() => {}) : undefined);
  void secureStore.getItem(KEY).catch(() => {});
  void secureStore.deleteItem(KEY);
  await vi.waitFor(() => {
    // Looks for the name anywhere in an item's name, so that copies under longer names count too.
    expect([...phone.disk.keys()].filter((item) => item.includes(KEY))).toEqual([]);
  });
});
