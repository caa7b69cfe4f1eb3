/*
 * Checks that the distribution lists on show are those that are stored, when the secure store
 * fails and when the decoy comes or goes during a read or a change. Stored lists and those in
 * memory are separate, so the tests empty the memory to force a new read.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { setFault } from "@/platform/faults";
import "@/start/hookOwners";
import { getOrCreateDecoyBlob } from "@/db/decoyData";
import { ss } from "@/utils/secureStore";
import { forgetDistribution, useDistribution } from "./distribution";
import { usePreferences } from "./preferences";

const ITEM = "orvel.distribution.v1";
const store = useDistribution.getState;
const names = () => store().lists.map(({ name }) => name);
const setDuress = (duressActive: boolean) => usePreferences.setState({ duressActive });

beforeEach(async () => {
  await ss.delete(ITEM);
  forgetDistribution();
});
afterEach(() => {
  setFault("secureStore.getItem", null);
  setFault("secureStore.setItem", null);
  setDuress(false);
});

test("lists survive a read that fails, and the change that comes with it", async () => {
  await store().create("Family", ["a", "b"]);
  forgetDistribution(); // as after a restart
  setFault("secureStore.getItem", "fail");
  await expect(store().hydrate()).rejects.toThrow();
  // A change starts from the stored lists. If a failed read passed for an empty list, Work would
  // be written over Family.
  await expect(store().create("Work", ["c"])).rejects.toThrow();
  expect(store()).toMatchObject({ lists: [], hydrated: false });

  setFault("secureStore.getItem", null);
  await store().create("Work", ["c"]);
  // Reads nothing, as the change has already set `hydrated`. Family came back with the change
  // itself.
  await store().hydrate();
  expect(store().lists).toMatchObject([
    { name: "Family", members: ["a", "b"] },
    { name: "Work", members: ["c"] },
  ]);
});

test("what can't be stored isn't shown", async () => {
  await store().create("Family", ["a"]);
  const [family] = store().lists;
  setFault("secureStore.setItem", "fail");
  await expect(store().create("Work", ["b"])).rejects.toThrow();
  await expect(store().remove(family?.id ?? "")).rejects.toThrow();
  expect(names()).toEqual(["Family"]);
});

test("the decoy has lists of its own, which change no others", async () => {
  await getOrCreateDecoyBlob();
  await store().create("Family", ["a"]);
  const stored = await ss.get(ITEM);
  setDuress(true);
  // Nothing is awaited in between: the user's lists must be gone as soon as the mode changes.
  expect(names()).toEqual([]);
  await store().hydrate();
  await store().create("Chess club", ["x"]);
  await store().create("Neighbours", ["y"]);
  await store().remove(store().lists[0]?.id ?? "");
  expect(names()).toEqual(["Neighbours"]);
  expect(await ss.get(ITEM)).toBe(stored);

  setDuress(false);
  expect(names()).toEqual([]);
  await store().hydrate();
  expect(names()).toEqual(["Family"]);
});

test("lists that were still being read when the decoy appeared don't show there", async () => {
  await store().create("Family", ["a"]);
  forgetDistribution();
  const reading = store().hydrate();
  setDuress(true);
  // The read began outside the decoy and ends inside it, so its result is thrown away with an
  // error.
  await expect(reading).rejects.toThrow();
  await store().hydrate();
  // Not compared with an empty list, since only the phone's own item is deleted before each test
  // and the decoy may have kept some.
  expect(names()).not.toContain("Family");
});

test("nor do the decoy's show once it has been left", async () => {
  await getOrCreateDecoyBlob();
  setDuress(true);
  await store().create("Chess club", ["x"]);
  const creating = store().create("Neighbours", ["y"]);
  setDuress(false);
  // Whether the change fails doesn't matter here, only that its result isn't shown.
  await creating.catch(() => {});
  expect(names()).toEqual([]);

  setDuress(true);
  const reading = store().hydrate();
  setDuress(false);
  await reading.catch(() => {});
  expect(names()).toEqual([]);
});
