import type { Group, GroupCounts } from "@/types/group";
import { isCount, isRecord } from "@/utils/json";
import { canSignMetadata, type Governed, type RosterChange, resolveRole, verdictOn } from "./roles";

/**
 * Two people can change a group at once, and a list can arrive weeks after it was written. So lists
 * are merged person by person: whoever has come and gone more often in one of them is as that one
 * says. All phones end with the same members, in whatever order the lists come.
 */

export const MAX_GROUP_MEMBERS = 1024;
/** Also of those who have left. More come only from somebody who wants to fill the phone. */
const MAX_PEOPLE = 4 * MAX_GROUP_MEMBERS;
/**
 * Nobody comes and goes more often while a phone is away. A count that jumps higher is to use up all
 * there are, so that nobody can answer it. The owner may: it is how a restored one catches up.
 */
const MAX_RISE = 1000;
/** For each who brings them: people who are out are told to everybody, for good. */
const MAX_KEPT_OUT = 20;

/** The rest is for those whom the owner adds. */
const roomOf = ({ adminId }: Governed, orvelId: string | undefined): number =>
  adminId === orvelId ? MAX_PEOPLE : MAX_PEOPLE / 2;

type Roster = Pick<Group, "members" | "name" | "counts">;
type Words = Required<Pick<Group, "name" | "counts">>;
export type InfoCounts = Required<Pick<GroupCounts, "info" | "name" | "picture">>;

/**
 * Somebody unknown here may count as out where the owner's last list had no counts: see `replacedBy`. A group
 * from an older app has none either: whoever is removed from it may have been added under this one.
 */
const COUNT_OF_ADDED = 3;

const isIn = (count: number): boolean => count % 2 === 1;

const nextCount = (count: number, shallBeIn: boolean): number =>
  isIn(count) === shallBeIn ? count : count + 1;

/** People without a count have joined once, if they are in the list. */
export const countOf = ({ members, counts }: Roster, orvelId: string): number =>
  counts?.people[orvelId] ?? (members.includes(orvelId) ? 1 : 0);

/** Of somebody in the group who leaves it. */
export const leavingCountOf = (group: Roster, orvelId: string): number =>
  nextCount(countOf(group, orvelId), false);

export const infoCounts = (name: number, picture: number): InfoCounts => ({
  info: Math.max(name, picture),
  name,
  picture,
});

export function countsOf({ members, counts }: Roster): GroupCounts & InfoCounts {
  const joined = Object.fromEntries(members.map((id) => [id, 1]));
  const { info = 0, name = info, picture = info } = counts ?? {};
  return { ...counts, people: { ...joined, ...counts?.people }, ...infoCounts(name, picture) };
}

/** The counts after a change that this phone makes. */
export function countChange(before: Group, after: Group): GroupCounts {
  const counts = countsOf(before);
  const { people, name, picture } = counts;
  const members = new Set(after.members);
  const countAfter = (id: string) => {
    const stays = members.has(id);
    const known = stays ? people : before.counts?.people;
    return nextCount(known?.[id] ?? COUNT_OF_ADDED, stays);
  };
  const counted = new Set([...Object.keys(people), ...after.members]);
  const next = counts.info + 1;
  return {
    ...counts,
    ...infoCounts(
      before.name === after.name ? name : next,
      before.avatarImage === after.avatarImage ? picture : next,
    ),
    people: Object.fromEntries(Array.from(counted, (id) => [id, countAfter(id)])),
  };
}

/** After a list of the owner's from an app that counts nothing: it says all that there is. */
export function replacedBy(group: Group, name: string, members: readonly string[]): Group {
  const { people, keptOut } = countsOf(group);
  const known = Object.keys(people).map((id) => [id, 2]);
  const joined = members.map((id) => [id, 1]);
  const counts = {
    people: Object.fromEntries([...known, ...joined]),
    ...infoCounts(0, 0),
    keptOut,
  };
  return { ...group, name, members: [...members], counts };
}

/** Whether others would count somebody whom this one adds. */
export function hasRoomFor(group: Group, orvelId: string, adderId?: string): boolean {
  const { people } = countsOf(group);
  return orvelId in people || Object.keys(people).length < roomOf(group, adderId);
}

/** Every count by its name. */
const named = ({ people, name, picture }: Omit<GroupCounts, "info">) =>
  ({ ...people, name, picture }) as Record<string, number | undefined>;

const isInfo = (what: string): boolean => what === "name" || what === "picture";

/** `what`: somebody in the group, or out of it, by their count; or its name or picture. */
function mayDecide(group: Group, orvelId: string, what: string, count = 0): boolean {
  if (isInfo(what)) return canSignMetadata(group, orvelId, { infoChanged: true });
  return canSignMetadata(group, orvelId, isIn(count) ? { added: [what] } : { removed: [what] });
}

/**
 * Notes whose word it is that the group is no longer as it was. `list`: what that one has signed, and
 * with it the changes of others that it repeats. They stay the others' where that one may not make them.
 */
export function noteChanges(
  before: Group,
  { name, counts, takesPicture = false }: Words & { takesPicture?: boolean },
  orvelId: string,
  list: Omit<GroupCounts, "info"> = counts,
): GroupCounts {
  if (orvelId === before.adminId) return counts;
  const { changedBy = {} } = counts;
  // A plain member's word can end with any list of the owner's: nobody else's shall go with it.
  const standsForAll = resolveRole(before, orvelId) !== "member";
  const [old, now, said] = [named(countsOf(before)), named(counts), named(list)];
  // Of two that were chosen at the same moment one takes the other's place under the same count.
  const isReplaced = (what: string) =>
    (what === "name" && name !== before.name) || (what === "picture" && takesPicture);
  const isTheirs = (what: string) =>
    now[what] !== (old[what] ?? 0) ||
    isReplaced(what) ||
    (what in changedBy &&
      said[what] === now[what] &&
      standsForAll &&
      mayDecide(before, orvelId, what, now[what]));
  const notes = Object.keys(now).filter((what) => isTheirs(what) && changedBy[what] !== orvelId);
  if (notes.length === 0) return counts;
  const changed = Object.fromEntries(notes.map((what) => [what, orvelId]));
  return { ...counts, changedBy: { ...changedBy, ...changed } };
}

/**
 * The group before it takes a list of its owner. With an admin go the admin's words: where the one who
 * has changed something may no longer do so, the list shall hold, also with a lower count.
 */
export function withoutRevoked(
  group: Group,
  list: Words,
  picture: Newer | null,
  /** Of all that somebody may have changed. Unset: the list tells of everything. */
  tellsOf?: readonly string[],
): Group {
  const counts = countsOf(group);
  const [ours, theirs] = [named(counts), named(list.counts)];
  const isSame = (what: string): boolean =>
    what === "name" ? list.name === group.name : what !== "picture" || picture === "same";
  const isSaid = (what: string): boolean => {
    const [here, there] = [ours[what] ?? 0, theirs[what] ?? 0];
    return there > here || (there === here && isSame(what));
  };
  /** Somebody without a role, who may have changed it as a member. */
  const hasBeenOut = (orvelId: string): boolean => {
    const [here, there] = [countOf(group, orvelId), list.counts.people[orvelId] ?? 0];
    const isOut = there > here || (there === here && !isIn(there));
    return isOut && resolveRole(group, orvelId) === "member";
  };
  const mayStay = (what: string, orvelId: string): boolean => {
    if (what === "picture" && !picture) return true; // the list doesn't bring the one that holds
    if (tellsOf && !tellsOf.includes(what)) return true;
    if (isInfo(what) && hasBeenOut(orvelId)) return false;
    return mayDecide(group, orvelId, what, ours[what]);
  };
  const notes = Object.entries(counts.changedBy ?? {});
  const unsaid = notes.filter(([what]) => !isSaid(what));
  const stays = unsaid.filter(([what, orvelId]) => mayStay(what, orvelId));
  if (stays.length === notes.length) return group;
  const revoked = new Set(unsaid.filter((note) => !stays.includes(note)).map(([what]) => what));
  const infoCountOf = (what: "name" | "picture") => (revoked.has(what) ? -1 : counts[what]);
  const people = Object.entries(counts.people).filter(([id]) => !revoked.has(id));
  return {
    ...group,
    members: group.members.filter((id) => !revoked.has(id)),
    counts: {
      ...counts,
      ...infoCounts(infoCountOf("name"), infoCountOf("picture")),
      people: Object.fromEntries(people),
      changedBy: stays.length > 0 ? Object.fromEntries(stays) : undefined,
    },
  };
}

/** Of a peer's name and picture. */
export function parseInfoCounts(value: Record<string, unknown>): InfoCounts | null {
  const { info, name = info, picture = info } = value;
  return isCount(name) && isCount(picture) ? infoCounts(name, picture) : null;
}

/** Of a peer's list. Null when they are none, or say other than the list itself. */
export function parseCounts(value: unknown, members: readonly string[]): GroupCounts | null {
  const info = isRecord(value) ? parseInfoCounts(value) : null;
  if (!info || !isRecord(value) || !isRecord(value.people)) return null;
  const people = Object.entries(value.people);
  if (people.length > MAX_PEOPLE) return null;
  const list = new Set(members);
  const fits = ([id, count]: [string, unknown]) => isCount(count) && isIn(count) === list.has(id);
  if (!people.every(fits) || members.some((id) => !(id in (value.people as object)))) return null;
  return { people: Object.fromEntries(people) as Record<string, number>, ...info };
}

/** Which of two holds: what is here, or what has come. */
export type Newer = "stored" | "received" | "same";

/** Of two that were chosen at the same moment the one that sorts last holds, on every phone. */
export function newerOf<T extends string | null>(
  stored: { value: T; count: number },
  received: { value: T; count: number },
  /** Of name and picture, unless the owner tells it. */
  highestStored = Number.POSITIVE_INFINITY,
): Newer {
  if (received.count > highestStored + MAX_RISE) return "stored";
  if (received.count !== stored.count) return received.count > stored.count ? "received" : "stored";
  if (received.value === stored.value) return "same";
  return (received.value ?? "") > (stored.value ?? "") ? "received" : "stored";
}

interface Merged extends Required<Roster> {
  /** Something in the list is newer than what was stored. */
  hasNews: boolean;
  /** Something stored is newer than the list. */
  lacksSomething: boolean;
  takesPicture: boolean;
  /** The signer may not have made some of the changes. */
  hasRefused: boolean;
  /** Others may have taken some of these. */
  hasUndone: boolean;
}

type ReceivedRoster = Required<Roster> & { picture?: Newer | null };

/** The list of a signer, while it is compared with what is stored. */
interface Merge {
  stored: Group;
  /** Its counts. */
  own: ReturnType<typeof countsOf>;
  received: ReceivedRoster;
  signerId: string;
  verdictOn(change: Partial<RosterChange>, isFull?: boolean): ReturnType<typeof verdictOn>;
  /** Of people, name and picture. */
  changes: Pick<Merged, "hasNews" | "lacksSomething" | "hasRefused" | "hasUndone">;
}

/**
 * What holds after the list of a signer was read. Its changes count where the signer may make them.
 * `formerRoles`: on the owner's phone, what the signer went by. It undoes what that allowed, for those
 * who still go by it, too.
 */
export function mergeRoster(
  stored: Group,
  received: ReceivedRoster,
  signerId: string,
  formerRoles: Governed | null,
): Merged {
  const own = countsOf(stored);
  const changes = { hasNews: false, lacksSomething: false, hasRefused: false, hasUndone: false };
  const merge: Merge = {
    stored,
    own,
    received,
    signerId,
    verdictOn: (change, isFull) =>
      verdictOn({ change, group: stored, signerId, formerRoles, isFull }),
    changes,
  };
  const { people, unknown } = mergePeople(merge);
  const { name, takesPicture, counts } = mergeInfo(merge);

  const isMember = (id: string) => isIn(people[id] ?? 0);
  const members = stored.members.filter(isMember);
  const known = new Set(members);
  return {
    ...changes,
    name,
    members: [...members, ...received.members.filter((id) => isMember(id) && !known.has(id))],
    counts: {
      ...own,
      people,
      ...counts,
      ...(unknown > 0 && { keptOut: { ...own.keptOut, [signerId]: unknown } }),
    },
    takesPicture,
  };
}

/** `unknown`: how many people the signer has brought in all who were kept out at once. */
function mergePeople({ stored, own, received, signerId, changes, ...merge }: Merge): {
  people: Record<string, number>;
  unknown: number;
} {
  const people = { ...own.people };
  let size = stored.members.length;
  let counted = Object.keys(people).length;
  let unknown = own.keptOut?.[signerId] ?? 0;
  const isOwner = signerId === stored.adminId;

  for (const [id, theirs] of Object.entries(received.counts.people)) {
    const ours = people[id] ?? 0;
    if (theirs <= ours) {
      if (theirs < ours) changes.lacksSomething = true;
      continue;
    }
    const comesIn = isIn(theirs) && !isIn(ours);
    const isNew = !(id in people);
    const hasRoom = !isNew || counted < roomOf(stored, signerId);
    if ((!isOwner && theirs - ours > MAX_RISE) || !hasRoom) {
      changes.lacksSomething = true;
      continue;
    }
    const change = isIn(theirs) ? { added: [id] } : { removed: [id] };
    const verdict = merge.verdictOn(change, comesIn && size >= MAX_GROUP_MEMBERS);
    if (verdict !== "take") changes.hasRefused = true;
    if (verdict === "ignore") continue;
    const next = verdict === "take" ? theirs : nextCount(theirs, isIn(ours));
    if (isNew && !isOwner && !isIn(next)) {
      if (unknown >= MAX_KEPT_OUT) continue;
      unknown++;
    }
    people[id] = next;
    changes[verdict === "take" ? "hasNews" : "hasUndone"] = true;
    size += Number(isIn(next)) - Number(isIn(ours));
    if (isNew) counted++;
  }
  if (Object.keys(people).some((id) => !(id in received.counts.people))) {
    changes.lacksSomething = true;
  }
  return { people, unknown };
}

/** Of name and picture. */
function mergeInfo({ stored, own, received, signerId, changes, ...merge }: Merge): {
  name: string;
  takesPicture: boolean;
  counts: InfoCounts;
} {
  const theirs = countsOf(received);
  const newerName = newerOf(
    { value: stored.name, count: own.name },
    { value: received.name, count: theirs.name },
    signerId === stored.adminId ? undefined : own.info,
  );
  const verdict = merge.verdictOn({ infoChanged: true });
  const countAfter = (newer: Newer | null | undefined, ours: number, count: number): number => {
    if (newer !== "received") return ours;
    if (verdict === "take") return count;
    changes.hasRefused = true;
    if (verdict === "ignore") return ours;
    changes.hasUndone = true;
    return count + 1;
  };
  const counts = infoCounts(
    countAfter(newerName, own.name, theirs.name),
    countAfter(received.picture, own.picture, theirs.picture),
  );
  const takesName = newerName === "received" && verdict === "take";
  if (takesName) changes.hasNews = true;
  if (newerName === "stored") changes.lacksSomething = true;
  return {
    name: takesName ? received.name : stored.name,
    takesPicture: received.picture === "received" && verdict === "take",
    counts,
  };
}

/** Somebody has left. Null when that is known, or was written before a return. */
export function withoutLeaver(
  group: Group,
  orvelId: string,
  theirCount: number | null,
): Pick<Group, "members" | "counts"> | null {
  const ours = countOf(group, orvelId);
  const isTold = theirCount !== null && theirCount - ours <= MAX_RISE;
  const left = isTold ? theirCount : nextCount(ours, false);
  if (!isIn(ours) || isIn(left) || left <= ours) return null;
  const counts = countsOf(group);
  return {
    members: group.members.filter((id) => id !== orvelId),
    counts: { ...counts, people: { ...counts.people, [orvelId]: left } },
  };
}
