import { expect, test } from "vitest";
import { endRestore, loadUnfinishedRestore, noteItemsStored, saveRestored } from "@/db/local";

const NOTHING = { contacts: [], groups: [], messages: [], timers: {}, unheard: {} };

test("a restore that ends late leaves the one that has begun since", async () => {
  await saveRestored(null, NOTHING, "first");
  await noteItemsStored();
  const first = await loadUnfinishedRestore();
  await saveRestored(null, NOTHING, "second");
  await endRestore(first?.contacts ?? []);
  expect(await loadUnfinishedRestore()).toEqual({ contacts: [], items: "second" });
  await noteItemsStored();
  await endRestore([]);
  expect(await loadUnfinishedRestore()).toBeNull();
});
