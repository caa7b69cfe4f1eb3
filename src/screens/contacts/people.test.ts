/*
 * Pins down how people are sorted, put into sections and searched.
 */
import { expect, test } from "vitest";
import type { Contact } from "@/types/contact";
import { acquaintances, findPeople, inSections, sortByName } from "./people";

/**
 * Everybody shares one Orvel ID unless a test overrides it, so a search by ID matches them all.
 */
const person = (name: string, fields: Partial<Contact> = {}): Contact => ({
  orvelId: "7QK-2M4X-9PZD",
  publicKeyB64: "",
  name,
  verified: false,
  addedAt: 1,
  ...fields,
});

test("people stand under the first letter of their names", () => {
  // The space before "Ada" is ignored, while an accented first letter, a digit, another script and
  // an empty name go under "#".
  const names = ["bob", "Zoë", "Émile", "alice", " Ada", "Alice", "3PO", "李", "emil", ""];
  const sections = inSections(sortByName(names.map((name) => person(name))));
  expect(sections.map(({ heading, data }) => [heading, data.map(({ name }) => name)])).toEqual([
    ["#", ["", "3PO", "Émile", "李"]],
    ["A", [" Ada", "alice", "Alice"]],
    ["B", ["bob"]],
    ["E", ["emil"]],
    ["Z", ["Zoë"]],
  ]);
});

test("people are found by a part of their name or Orvel ID, but not once they are removed", () => {
  const people = [
    person("Anna"),
    person("Blocked", { blocked: true }),
    person("Gone", { blocked: true, hidden: true }),
  ];
  // Blocked people stay in the result; the hidden one drops out.
  const found = (query: string) => acquaintances(findPeople(people, query)).map((p) => p.name);
  expect(found(" ANN ")).toEqual(["Anna"]);
  expect(found("2m4x")).toEqual(["Anna", "Blocked"]);
  // Hyphens count: "2m4x" lies within one group of the ID, but this query runs across two.
  expect(found("7qk2m4x")).toEqual([]);
  expect(found(" ")).toEqual(["Anna", "Blocked"]);
});
