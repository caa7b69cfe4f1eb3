/*
 * Runs the same five groups against two targets and compares the names of those left behind. The
 * two moves give opposite results for pending people, depending on where they live.
 */
import { expect, test } from "vitest";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import { groupsLeftBehind } from "./groupsLeftBehind";

const elsewhere = { onion: `${"a".repeat(56)}.onion` };
const person = (orvelId: string, fields: Partial<Contact>): Contact => ({
  ...({ orvelId, name: orvelId } as Contact),
  ...fields,
});
/**
 * The friend is a full contact and is reached after either move. The strangers are pending, so
 * their relay decides, and one without `relayOnion` counts as living on the official relay.
 */
const people = [
  person("friend", {}),
  person("stranger", { pending: true, hidden: true }),
  person("stranger there", { pending: true, hidden: true, relayOnion: elsewhere.onion }),
];
const group = (name: string, ...others: string[]): Group => ({
  id: name,
  name,
  members: ["me", ...others],
  createdAt: 1,
});
const groups = [
  group("friends", "friend"),
  group("mixed", "friend", "stranger"),
  group("there", "stranger there"),
  group("unknown", "nobody"),
  { ...group("left", "stranger"), removed: true },
];

test.each([
  ["another relay", elsewhere, ["mixed", "unknown"]],
  ["the official relay", null, ["there"]],
])("a move to %s names the groups where somebody gets nothing more", (_, target, expected) => {
  const contactOf = (id: string) => people.find(({ orvelId }) => orvelId === id);
  const found = groupsLeftBehind(groups, target, "me", contactOf);
  expect(found.map(({ name }) => name)).toEqual(expected);
});
