/*
 * Fills a set in each of three profiles and reads them back, first after one profile is deleted
 * and then after everything is wiped, to check that `perProfile` keeps and forgets values by slot.
 */
import { expect, test } from "vitest";
import { deleteIdentitySlot, perProfile, restartDb, setActiveDbSlot, wipeDatabase } from "./local";

test("a profile remembers what is its own, until it is deleted or everything is", async () => {
  const memory = perProfile(() => new Set<string>());
  const remembered = () =>
    ["self", "one", "two"].map((slot) => {
      setActiveDbSlot(slot);
      return [...memory()].join();
    });
  for (const slot of ["self", "one", "two"]) {
    setActiveDbSlot(slot);
    memory().add(`of ${slot}`);
  }
  await deleteIdentitySlot("one");
  expect(remembered()).toEqual(["of self", "", "of two"]);
  await wipeDatabase();
  restartDb();
  expect(remembered()).toEqual(["", "", ""]);
});
