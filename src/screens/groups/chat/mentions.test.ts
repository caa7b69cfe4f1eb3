/*
 * Checks when a text asks for suggestions, whom it finds and how the chosen name is written into
 * it.
 */
import { expect, test } from "vitest";
import type { Contact } from "@/types/contact";
import { mentionQuery, mentionsFor, withMention } from "./mentions";

test.each([
  ["hello @al", "al"],
  ["hello @", ""],
  ["hello @al.", null],
  ["hello", null],
])("%j asks for %j", (text, query) => {
  expect(mentionQuery(text)).toBe(query);
});

test("suggests members by the beginning of their name, strangers by their ID", () => {
  // "AL7-XXXX" has no entry here, so it is found by its ID, without regard to case.
  const names: Record<string, string> = { A1: "Alice Smith", B2: "Ben", C3: "alan" };
  const contactOf = (id: string) => (names[id] ? ({ name: names[id] } as Contact) : undefined);
  const members = ["ME", "A1", "B2", "C3", "AL7-XXXX"];
  const found = mentionsFor("al", members, "ME", contactOf).map(({ name }) => name);
  expect(found).toEqual(["Alice Smith", "alan", "AL7-XXXX"]);
  expect(withMention("hello @al", "$& Smith")).toBe("hello @$& Smith ");
});
