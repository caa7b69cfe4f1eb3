/*
 * Pins down which spellings read as one name, and when a name gets the Orvel ID put behind it.
 */
import { expect, test } from "vitest";
import type { Contact } from "@/types/contact";
import { hasNamesake, nameAmong } from "./namesakes";

const contactOf = (name: string, i: number): Contact => ({
  orvelId: `AAA-AAAA-000${i}`,
  publicKeyB64: "",
  name,
  verified: false,
  addedAt: 0,
});

test.each([
  ["NORA", true],
  ["Nóra", true],
  ["No\u0301ra", true],
  [" No\u00a0r a", true],
  ["Nora\u200b\u2800", true],
  ["Ｎora", true],
  ["Nora B", false],
  ["Nor", false],
])("%j reads as Nora: %s", (name, isSame) => {
  const contacts = ["Nora", name, "Ben"].map(contactOf);
  // A match flags both sides: with "NORA" in the middle, the first two entries are namesakes of
  // each other and Ben stays false.
  const found = contacts.map((one) => hasNamesake(contacts, one.orvelId, one.name));
  expect(found).toEqual([isSame, isSame, false]);
});

test("an Orvel ID in a name doesn't pass for the one beside it", () => {
  const [eve, name] = ["EEE-EEEE-EEEE", "Nora (AAA-AAAA-0000)"];
  // With no contacts, only the ID pattern can trigger the suffix.
  expect(nameAmong([], eve, name)).toBe(`${name} (${eve})`);
  expect(nameAmong([], eve, eve)).toBe(eve);
});
