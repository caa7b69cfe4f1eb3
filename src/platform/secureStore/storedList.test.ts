/*
 * Tests the stored lists against the secure store: many writers at once, a reading that fails, and
 * items that hold no list.
 */
import { afterEach, expect, test } from "vitest";
import { isText } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { setFault } from "../faults";
import { readStoredList, updateStoredList, withEntry } from "./storedList";

const add = (item: string, entry: string) =>
  updateStoredList(item, isText, (entries) => withEntry(entries, entry));

// Runs after a failed test too, so that its fault doesn't spoil the next one.
afterEach(() => setFault("secureStore.getItem", null));

test("writers at the same moment lose nothing", async () => {
  // Twenty writers for fifteen names: n0 to n14, then n0 to n4 again, which must add nothing.
  const names = Array.from({ length: 20 }, (_, i) => `n${i % 15}`);
  await Promise.all(names.map((name) => add("list.a", name)));
  expect(await readStoredList("list.a", isText)).toEqual(names.slice(0, 15));
});

test("after a failed read the list stays as it was", async () => {
  await add("list.b", "first");
  setFault("secureStore.getItem", "fail");
  await expect(add("list.b", "second")).rejects.toThrow();
  setFault("secureStore.getItem", null);
  await add("list.b", "third");
  expect(await readStoredList("list.b", isText)).toEqual(["first", "third"]);
});

// The first and third are valid JSON but no lists; the others don't parse.
test.each(["{}", "no json", '"text"', ""])(
  "an item that holds %j is an empty list",
  async (text) => {
    await ss.set("list.c", text);
    expect(await add("list.c", "one")).toEqual(["one"]);
  },
);
