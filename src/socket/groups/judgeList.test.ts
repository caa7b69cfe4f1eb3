/*
 * Judges signed member lists against one small group, and checks what is taken over, whose
 * signature the result carries and whether others must be told. Each case names a signer, the list
 * as that signer has it, and the facts that differ for the phone that judges; `judge` turns these
 * into a parsed claim and hands it to `judgeList`. The signatures are plain words, since
 * `judgeList` comes after the check of signatures in `judgeClaim`. So "stored" or "new" in a
 * result tells which one was kept.
 */
import { expect, test } from "vitest";
import { DEFAULT_PERMISSIONS } from "@/store/groups/roles";
import { countChange, countsOf } from "@/store/groups/roster";
import type { Group } from "@/types/group";
import { judgeList, type ListToJudge } from "./judgeList";
import { GROUP_META_BODY, parseGroupClaim } from "./payload";

const [OWNER, ADMIN, OTHER_ADMIN, BEN, CARLA] = ["A", "B", "C", "D", "E"].map(
  (letter) => `AAA-AAAA-000${letter}`,
) as [string, string, string, string, string];
/** She has left, and keeps her role for a return. */
const GONE = "AAA-AAAA-000F";
const NEW = "AAA-AAAA-000G";

const members = [OWNER, ADMIN, OTHER_ADMIN, BEN, CARLA];
/**
 * A member's count is 1 here, and 2 for the one who has left. She is still among the admins, so
 * the cases can tell a role from membership.
 */
const group: Group = {
  id: "group_1",
  name: "Friends",
  members,
  createdAt: 1,
  adminId: OWNER,
  admins: [ADMIN, OTHER_ADMIN, GONE],
  rosterVersion: 4,
  adminSig: "stored",
  countsSig: "stored",
  counts: { people: { ...Object.fromEntries(members.map((id) => [id, 1])), [GONE]: 2 }, info: 0 },
};
/**
 * Each variant is one step away from `group`, with the counts that belong to that step. Two
 * variants are therefore rivals, not successors: neither knows of the other's change.
 */
const changed = (change: Partial<Group>): Group => {
  const after = { ...group, ...change };
  return { ...after, counts: countChange(group, after) };
};

const RENAMED = changed({ name: "Walkers" });
/**
 * Only the counts of this picture reach the claim, as `judge` sends no image. How the pictures
 * compare is given by the `picture` fact.
 */
const WITH_PICTURE = changed({ avatarImage: "x" });
const WITHOUT_BEN = changed({ members: members.filter((id) => id !== BEN) });
/**
 * Two changes in one list, of which an admin may make only one: the new name is taken, and the
 * other admin stays.
 */
const WITHOUT_ADMIN = changed({
  members: members.filter((id) => id !== OTHER_ADMIN),
  name: "Hikers",
});
const WITH_NEW = changed({ members: [...members, NEW] });

interface Signed {
  /** An admin unless said otherwise. */
  by?: string;
  /** As the signer has it. */
  list?: Group;
  /** In place of what stands in such a message. */
  says?: Record<string, unknown>;
}

/** The group as it is then, with what is to be done; null where nothing has changed. */
function judge({ by = ADMIN, list = group, says }: Signed, facts: Partial<ListToJudge> = {}) {
  // Version 6 is above the stored 4, so a list isn't refused for its age. `says` comes last and
  // can replace or unset any field.
  const fields = {
    groupId: group.id,
    groupName: list.name,
    members: list.members,
    counts: { ...list.counts, ownerSig: by === OWNER ? "new" : undefined },
    adminId: OWNER,
    metaSignerId: by,
    adminSig: "new",
    rosterVersion: 6,
    body: GROUP_META_BODY,
    ...says,
  };
  const claim = parseGroupClaim(fields, by);
  // Without this, a message that can't be parsed would look like one that changes nothing, and the
  // cases that expect null would pass for the wrong reason.
  if (!claim) throw new Error("no claim");
  // By default a plain member judges, who has no role and so nothing to tell others. `facts` can
  // put an admin or the owner in that place.
  const judged = judgeList({
    ownId: CARLA,
    group,
    isRevised: false,
    claim,
    signerId: by,
    picture: "same",
    formerRoles: null,
    mayAnswer: true,
    ...facts,
  });
  if (!judged) return null;
  const { group: after, ...rest } = judged;
  // The group's fields and the flags lie side by side, so that one expected object can name both.
  return { ...after, ...rest };
}

const allMayRename = (here: Group) => {
  return { ...here, permissions: { ...DEFAULT_PERMISSIONS, whoCanEditInfo: "everyone" } } as const;
};

test.each<[string, Signed, Group, string | undefined]>([
  ["an admin", {}, group, "Walkers"],
  ["an admin who has left", { by: GONE }, group, undefined],
  ["a plain member", { by: BEN }, group, undefined],
  ["a plain member, where all may", { by: BEN }, allMayRename(group), "Walkers"],
  ["a stranger, where all members may", { by: NEW }, allMayRename(group), undefined],
  [
    "an app that counts nothing",
    { says: { counts: undefined, members: undefined } },
    group,
    undefined,
  ],
  [
    "somebody whose counts don't fit",
    { says: { counts: { people: {}, info: 9 } } },
    group,
    undefined,
  ],
])("the name that %s gives", (_, signed, here, name) => {
  // Undefined means that the whole list was refused: had a list come back with the old name, it
  // would be "Friends".
  expect(judge({ list: RENAMED, ...signed }, { group: here })?.name).toBe(name);
});

const lacking = (signature: "adminSig" | "countsSig") => {
  return { group: { ...group, [signature]: undefined } };
};
/** By the word of another admin. */
const noted = (what: string, here: Group) => {
  // The signer is ADMIN unless a case says otherwise, so the noted change and the one in the
  // message come from two different admins.
  return { group: { ...here, counts: { ...countsOf(here), changedBy: { [what]: OTHER_ADMIN } } } };
};
/**
 * Ben's removal from the message and the addition known here, joined: five members again, but a
 * list that neither side has signed.
 */
const BOTH = { members: [...WITHOUT_BEN.members, NEW] };
/**
 * Ben has no role in `group`, but had one in the roles the sender went by. The owner's phone has
 * to answer him, not just ignore him.
 */
const FORMER_ADMINS = { adminId: OWNER, admins: [BEN, GONE] };
/**
 * A picture is at hand on purpose: `UNDONE` expects that it isn't taken from somebody who is no
 * longer an admin.
 */
const TO_OWNER = { ownId: OWNER, formerRoles: FORMER_ADMINS, picture: "received" } as const;

/** As the list says, with its signature. */
const THEIRS = { adminSig: "new", rosterVersion: 6, mustTell: false };
/** As nobody has signed it yet. */
const NOBODYS = { adminSig: undefined, countsSig: undefined, rosterVersion: 7 };
/**
 * The old name stays, but not the old counts: the name is expected at 2, where `group` has no
 * separate count for it.
 */
const UNDONE = { ...NOBODYS, name: "Friends", counts: { name: 2 }, takesPicture: false };
const TOLD = { mustTell: true, isCorrection: false };
const CORRECTED = { mustTell: true, isCorrection: true };
const UNTOLD = { mustTell: false, isCorrection: false };

// A list that is signed as it stands keeps the version 6 of the message. One that had to be put
// together from both sides has no signature, and gets 7, one more. In the last cases both sides
// have made the same step: "Alps" and "Walkers" each follow from "Friends", and the name noted
// here stays.
test.each<[string, Signed, Partial<ListToJudge>, object | null]>([
  [
    "a removal",
    { list: WITHOUT_BEN },
    {},
    { ...THEIRS, members: WITHOUT_BEN.members, adminSigBy: ADMIN },
  ],
  ["nothing new", {}, {}, null],
  ["nothing new, where no signature was", {}, lacking("adminSig"), THEIRS],
  ["the same by a plain member", { by: BEN }, lacking("adminSig"), null],
  ["the same by an admin who has left", { by: GONE }, lacking("adminSig"), null],
  [
    "nothing new, with the owner's signed counts",
    { by: OWNER },
    lacking("countsSig"),
    { ...THEIRS, countsSig: "new" },
  ],
  ["nothing new, without them", {}, lacking("countsSig"), null],
  ["the owner's newer version", { by: OWNER, says: { rosterHash: "" } }, {}, THEIRS],
  ["an admin's newer version", { says: { rosterHash: "" } }, {}, null],
  ["nothing new, by which an admin's word has ended", { by: OWNER }, { isRevised: true }, THEIRS],

  [
    "a removal without the latest addition",
    { list: WITHOUT_BEN },
    { group: WITH_NEW },
    { ...NOBODYS, ...BOTH, ...UNTOLD },
  ],
  [
    "the same, to an admin",
    { list: WITHOUT_BEN },
    { group: WITH_NEW, ownId: OTHER_ADMIN },
    { ...NOBODYS, ...BOTH, ...TOLD },
  ],
  [
    "the same, to an admin who is out",
    { list: WITHOUT_BEN },
    { group: WITH_NEW, ownId: GONE },
    UNTOLD,
  ],
  ["less than is known, and nothing new", {}, { group: WITH_NEW, ownId: OTHER_ADMIN }, null],
  [
    "the same, unsigned here",
    {},
    { group: { ...WITH_NEW, adminSig: undefined }, ownId: OTHER_ADMIN },
    null,
  ],
  [
    "more than an admin may change",
    { list: WITHOUT_ADMIN },
    {},
    { ...NOBODYS, name: "Hikers", members },
  ],
  [
    "a member's name without the latest addition",
    { by: BEN, list: RENAMED },
    { group: allMayRename(WITH_NEW), ownId: ADMIN },
    { ...NOBODYS, name: "Walkers", ...CORRECTED },
  ],
  [
    "the same, after too many answers",
    { by: BEN, list: RENAMED },
    { group: allMayRename(WITH_NEW), ownId: ADMIN, mayAnswer: false },
    UNTOLD,
  ],
  [
    "a former admin's name, to the owner",
    { by: BEN, list: RENAMED },
    TO_OWNER,
    { ...UNDONE, ...CORRECTED },
  ],
  ["the same from outside", { by: GONE, list: RENAMED }, TO_OWNER, { ...UNDONE, ...CORRECTED }],

  [
    "a picture",
    { list: WITH_PICTURE },
    { ownId: OWNER, picture: "received" },
    { takesPicture: true, adminSig: "stored" },
  ],
  [
    "another admin's removal",
    { list: WITHOUT_BEN },
    noted(BEN, WITHOUT_BEN),
    { counts: { changedBy: { [BEN]: ADMIN } }, adminSig: "stored" },
  ],
  [
    "the same, to the owner",
    { list: WITHOUT_BEN },
    { ...noted(BEN, WITHOUT_BEN), ownId: OWNER },
    null,
  ],
  [
    "another name than an admin's of that moment",
    { list: changed({ name: "Alps" }) },
    noted("name", RENAMED),
    null,
  ],
  [
    "no picture where an admin has given one",
    { list: WITH_PICTURE },
    { ...noted("picture", WITH_PICTURE), picture: null },
    null,
  ],
])("a list that says %s", (_, signed, facts, expected) => {
  const judged = judge(signed, facts);
  // Only the fields a case names are compared, so the others may differ unnoticed. Null is strict:
  // neither the group nor a flag may come back.
  if (expected) expect(judged).toMatchObject(expected);
  else expect(judged).toBeNull();
});
