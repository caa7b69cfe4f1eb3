/*
 * Feeds lists that a signer might send into `mergeRoster` and compares members, counts and flags.
 * A person's count is odd while they are in and even while they are out, so the higher count is
 * the later word. The shared group has no counts of its own, which makes each member start at 1
 * and the name at 0.
 */
import { expect, test } from "vitest";
import { GROUP_RIGHTS, type Group } from "@/types/group";
import { sourceFiles } from "../../../test/sourceFiles";
import { canSignMetadata, type Governed, resolveRole, verdictOn } from "./roles";
import {
  countChange,
  countsOf,
  MAX_GROUP_MEMBERS,
  mergeRoster,
  noteChanges,
  parseCounts,
  withoutRevoked,
} from "./roster";

const MAX_COUNT = Number.MAX_SAFE_INTEGER;
const group: Group = {
  id: "group_1",
  name: "Friends",
  members: ["owner", "admin", "admin2", "mod", "ben"],
  createdAt: 1,
  adminId: "owner",
  admins: ["admin", "admin2"],
  moderators: ["mod"],
};

/**
 * Passed as the roles that a signer went by before. `group` itself gives ben no role, so his
 * changes are undone instead of merely ignored.
 */
const BEN_WAS_ADMIN = { adminId: "owner", admins: ["ben"] };

test("roles say who may change what", () => {
  const nothing = { added: [], removed: [], infoChanged: false };
  const may = (signer: string, change: object, fields: Partial<Group> = {}) =>
    canSignMetadata({ ...group, ...fields }, signer, { ...nothing, ...change });
  expect(may("mod", { added: ["x"] })).toBe(true);
  expect(may("mod", { removed: ["ben"] })).toBe(false);
  expect(may("admin", { removed: ["ben", "mod"] })).toBe(true);
  for (const id of ["owner", "admin", "admin2"])
    expect(may("admin", { removed: [id] })).toBe(false);
  expect(may("ben", { added: ["x"] })).toBe(false);
  expect(may("owner", { removed: ["admin"], infoChanged: true })).toBe(true);
  expect(resolveRole({ ...group, adminId: undefined }, "owner")).toBe("member");
});

test.each<[string, string, Governed | null, string]>([
  ["an admin", "admin", null, "take"],
  ["a plain member", "ben", null, "ignore"],
  ["a former admin, to the owner", "ben", BEN_WAS_ADMIN, "undo"],
  ["a former moderator, to the owner", "ben", { adminId: "owner", moderators: ["ben"] }, "ignore"],
  ["an admin who has left", "gone", null, "ignore"],
])("a removal by %s", (_, signerId, formerRoles, verdict) => {
  // `gone` is in `admins` but not in `members`: a role is worth nothing without membership.
  const now = { ...group, admins: ["admin", "gone"] };
  const removal = { change: { removed: ["mod"] }, group: now, signerId, formerRoles };
  expect(verdictOn(removal)).toBe(verdict);
});

test("nobody is added to a full group, whoever else has been added meanwhile", () => {
  const others = Array.from({ length: MAX_GROUP_MEMBERS - group.members.length }, (_, i) => `${i}`);
  const full = { ...group, members: [...group.members, ...others] };
  // Built from the group of five, without the 1019 others. The newcomer's count of 3 would be
  // news, but the stored list already has 1024 members.
  const addition = listAfter(group, { members: [...group.members, "new"] });
  expect(mergeRoster(full, addition, "admin", null).members).toEqual(full.members);
});

test("each right is asked for where others' changes arrive", () => {
  const code = sourceFiles().map((file) => file.code);
  /** Of whoever has sent or signed it. On their own phone nothing holds them back. */
  const isAsked = (action: string) =>
    code.some((text) =>
      new RegExp(`\\bcan\\([^(),]+, (?:from|senderId|signerId), "${action}"\\)`).test(text),
    );
  // Keeping the rights without a match makes a failure name them. The pattern needs the literal
  // action and one of three variable names, so renaming such a variable can break this test.
  expect(Object.keys(GROUP_RIGHTS).filter((action) => !isAsked(action))).toEqual([]);
});

/** The list as somebody sends it who has made this change. */
function listAfter(before: Group, change: Partial<Group>) {
  const after = { ...before, ...change };
  // `countChange` compares the two groups: somebody left out goes from 1 to 2, a newcomer gets 3,
  // a new name goes from 0 to 1.
  return { name: after.name, members: after.members, counts: countChange(before, after) };
}
const without = (id: string) => group.members.filter((member) => member !== id);

test("of two lists the later change of each person holds, whichever comes last", () => {
  const removal = listAfter(group, { members: without("ben") });
  const addition = listAfter(group, { members: [...group.members, "new"] });
  const both = ["owner", "admin", "admin2", "mod", "new"];
  for (const [first, second] of [
    [removal, addition],
    [addition, removal],
  ] as const) {
    const one = mergeRoster(group, first, "admin", null);
    const merged = mergeRoster({ ...group, ...one }, second, "admin2", null);
    expect(merged.members).toEqual(both);
    // Whichever list comes second brings one change and lacks the other: the addition still has
    // ben at 1 instead of 2, and the removal doesn't know `new`.
    expect(merged).toMatchObject({ hasNews: true, lacksSomething: true, hasRefused: false });
  }
  const stale = mergeRoster({ ...group, ...removal }, { ...listAfter(group, {}) }, "owner", null);
  expect(stale).toMatchObject({ members: without("ben"), hasNews: false });
  const back = listAfter({ ...group, ...removal }, { members: group.members });
  expect(mergeRoster({ ...group, ...removal }, back, "mod", null).members).toContain("ben");
});

test("an owner whose app was updated removes whoever an admin has added before", () => {
  const members = [...group.members, "new"];
  const known = { ...group, ...listAfter(group, { members }) };
  // The group it starts from has no counts, so `new` is taken to be at 3 and leaves with 4.
  // Counting from 1 would give 2, which loses to the 3 in `known`.
  const removal = listAfter({ ...group, members }, { members: group.members });
  expect(mergeRoster(known, removal, "owner", null).members).toEqual(group.members);
});

test("of two names given at once the one that sorts last holds", () => {
  const [a, b] = ["Alpha", "Beta"].map((name) => listAfter(group, { name }));
  if (!a || !b) throw new Error();
  expect(mergeRoster({ ...group, ...a }, b, "admin", null).name).toBe("Beta");
  expect(mergeRoster({ ...group, ...b }, a, "admin", null).name).toBe("Beta");
});

test("what somebody may not do changes nothing, and the owner takes it back for all", () => {
  const forged = listAfter(group, { members: [...without("admin"), "friend"], name: "Mine" });
  const seen = mergeRoster(group, forged, "ben", null);
  expect(seen).toMatchObject({ members: group.members, name: "Friends", counts: countsOf(group) });
  expect(seen).toMatchObject({ hasRefused: true, hasUndone: false });
  // Undoing goes one above the forged counts: admin 2 becomes 3, friend 3 becomes 4, the name 1
  // becomes 2. So the answer also wins where the forgery was taken, as in `misled`, and admin is
  // appended there.
  const answer = mergeRoster(group, forged, "ben", BEN_WAS_ADMIN);
  expect(answer).toMatchObject({ members: group.members, name: "Friends" });
  const misled = { ...group, ...forged };
  expect(mergeRoster(misled, answer, "owner", null)).toMatchObject({
    members: [...without("admin"), "admin"],
    name: "Friends",
  });
});

test("an admin's removal holds against the owner's older list, also once a moderator repeats it", () => {
  const removal = listAfter(group, { members: without("ben") });
  const removed = { ...group, ...removal, counts: noteChanges(group, removal, "admin") };
  // A moderator may not remove people, so the note on ben stays the admin's. Under the moderator's
  // name `withoutRevoked` would drop ben's count of 2, and the owner's 1 would hold.
  const repeated = { ...removed, counts: noteChanges(removed, removed, "mod") };
  expect(withoutRevoked(repeated, listAfter(group, {}), "same")).toBe(repeated);
});

test("counts that don't fit their list are none", () => {
  const { members } = group;
  const good = countsOf(group);
  expect(parseCounts(good, members)).toEqual(good);
  // In turn: even though ben is listed, odd though the stranger isn't, past the safe integers, not
  // whole, and without the other members.
  for (const people of [
    { ...good.people, ben: 2 },
    { ...good.people, stranger: 1 },
    { ...good.people, ben: MAX_COUNT + 1 },
    { ...good.people, ben: 1.5 },
    { ben: 1 },
  ]) {
    expect(parseCounts({ ...good, people }, members)).toBeNull();
  }
});

test("nobody uses up the counts, or the room for people", () => {
  const { members } = group;
  const list = (people: Record<string, number>, info = 0) => ({
    name: group.name,
    members: members.filter((id) => (people[id] ?? 1) % 2 === 1),
    counts: { people: { ...countsOf(group).people, ...people }, info },
  });
  for (const signer of ["ben", "admin"]) {
    // A rise of more than 1000 is passed over unless the owner signs it, so even an admin's leaves
    // the counts alone.
    const merged = mergeRoster(group, list({ mod: MAX_COUNT }, MAX_COUNT), signer, BEN_WAS_ADMIN);
    expect(merged).toMatchObject({ members, counts: countsOf(group) });
  }
  let crowded = group;
  for (let i = 0; i < 5; i++) {
    // Count 2 says that a ghost has come and gone. The signer's `keptOut` stops at 20 and is
    // carried along in `crowded`, so five rounds leave 20 ghosts, not 100.
    const ghosts = Array.from({ length: 1000 }, (_, at) => [`ghost ${i} ${at}`, 2]);
    crowded = {
      ...crowded,
      ...mergeRoster(crowded, list(Object.fromEntries(ghosts)), "ben", BEN_WAS_ADMIN),
    };
  }
  expect(Object.keys(countsOf(crowded).people)).toHaveLength(members.length + 20);
  const added = listAfter(crowded, { members: [...members, "new"] });
  expect(parseCounts(added.counts, added.members)).not.toBeNull();
});
