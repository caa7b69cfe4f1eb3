import type { Group, GroupCounts } from "@/types/group";
import { isNumber, isRecord } from "@/utils/json";
import { canSignMetadata, type RosterChange } from "./roles";

/**
 * Two people can change a group at once, and a list can arrive weeks after it was written. So lists
 * are merged person by person: whoever has come and gone more often in one of them is as that one
 * says. All phones end with the same members, in whatever order the lists come.
 */

export const MAX_GROUP_MEMBERS = 1024;
export const MAX_COUNT = 1_000_000;
/** Also of those who have left. More come only from somebody who wants to fill the phone. */
const MAX_PEOPLE = 4 * MAX_GROUP_MEMBERS;
/**
 * Nobody comes and goes more often while a phone is away. A count that jumps higher is to use up all
 * there are, so that nobody can answer it.
 */
const MAX_RISE = 1000;

type Roster = Pick<Group, "members" | "name" | "counts">;

const isIn = (count: number): boolean => count % 2 === 1;

const nextCount = (count: number, shallBeIn: boolean): number =>
  isIn(count) === shallBeIn ? count : Math.min(MAX_COUNT, count + 1);

/** People without a count have joined once, if they are in the list. */
export const countOf = ({ members, counts }: Roster, orvelId: string): number =>
  counts?.people[orvelId] ?? (members.includes(orvelId) ? 1 : 0);

/** Of somebody in the group who leaves it. */
export const leavingCountOf = (group: Roster, orvelId: string): number =>
  nextCount(countOf(group, orvelId), false);

export function countsOf({ members, counts }: Roster): GroupCounts {
  const joined = Object.fromEntries(members.map((id) => [id, 1]));
  return { people: { ...joined, ...counts?.people }, info: counts?.info ?? 0 };
}

/** The counts after a change that this phone makes. */
export function countChange(before: Group, after: Group): GroupCounts {
  const { people, info } = countsOf(before);
  const members = new Set(after.members);
  const counted = new Set([...Object.keys(people), ...after.members]);
  const changesInfo = before.name !== after.name || before.avatarImage !== after.avatarImage;
  return {
    people: Object.fromEntries(
      Array.from(counted, (id) => [id, nextCount(people[id] ?? 0, members.has(id))]),
    ),
    info: changesInfo ? Math.min(MAX_COUNT, info + 1) : info,
  };
}

/** Somebody new can be counted, or somebody known once more. */
export function hasRoomFor(group: Roster, orvelId: string): boolean {
  const { people } = countsOf(group);
  return orvelId in people
    ? countOf(group, orvelId) < MAX_COUNT
    : Object.keys(people).length < MAX_PEOPLE;
}

export const isCount = (value: unknown): value is number =>
  isNumber(value) && Number.isInteger(value) && value >= 0 && value <= MAX_COUNT;

/** Of a peer's list. Null when they are none, or say other than the list itself. */
export function parseCounts(value: unknown, members: readonly string[]): GroupCounts | null {
  if (!isRecord(value) || !isRecord(value.people) || !isCount(value.info)) return null;
  const people = Object.entries(value.people);
  if (people.length > MAX_PEOPLE) return null;
  const list = new Set(members);
  const fits = ([id, count]: [string, unknown]) => isCount(count) && isIn(count) === list.has(id);
  if (!people.every(fits) || members.some((id) => !(id in (value.people as object)))) return null;
  return { people: Object.fromEntries(people) as Record<string, number>, info: value.info };
}

interface Merged extends Required<Roster> {
  /** Something in the list is newer than what was stored. */
  hasNews: boolean;
  /** Something stored is newer than the list. */
  lacksSomething: boolean;
  /** Of name and picture, which of the two holds. */
  info: "stored" | "received" | "same";
  /** The signer may not have made some of the changes. */
  hasRefused: boolean;
}

const NO_CHANGE: RosterChange = { added: [], removed: [], infoChanged: false };

/**
 * What holds after the list of a signer was read. Its changes count where the signer may make them.
 * `undoesRefused`: on the owner's phone, which brings back those who took a refused one for good.
 */
export function mergeRoster(
  stored: Group,
  received: Required<Roster>,
  signerId: string,
  undoesRefused: boolean,
): Merged {
  const may = (change: Partial<RosterChange>) =>
    canSignMetadata(stored, signerId, { ...NO_CHANGE, ...change });
  const own = countsOf(stored);
  const people = { ...own.people };
  const changes = { hasNews: false, lacksSomething: false, hasRefused: false };
  let size = stored.members.length;
  let counted = Object.keys(people).length;

  for (const [id, theirs] of Object.entries(received.counts.people)) {
    const ours = people[id] ?? 0;
    if (theirs <= ours) {
      if (theirs < ours) changes.lacksSomething = true;
      continue;
    }
    const comesIn = isIn(theirs) && !isIn(ours);
    const isNew = !(id in people);
    const mayChange = may(isIn(theirs) ? { added: [id] } : { removed: [id] });
    // Those who may add nobody can't take the room of those who may.
    const hasRoom = !isNew || counted < (mayChange ? MAX_PEOPLE : MAX_PEOPLE / 2);
    if (theirs - ours > MAX_RISE || !hasRoom) {
      changes.lacksSomething = true;
      continue;
    }
    const isAllowed = mayChange && !(comesIn && size >= MAX_GROUP_MEMBERS);
    if (isNew && (isAllowed || undoesRefused)) counted++;
    if (isAllowed) {
      people[id] = theirs;
      changes.hasNews = true;
      size += Number(isIn(theirs)) - Number(isIn(ours));
    } else {
      changes.hasRefused = true;
      if (undoesRefused) people[id] = nextCount(theirs, isIn(ours));
    }
  }
  if (Object.keys(people).some((id) => !(id in received.counts.people))) {
    changes.lacksSomething = true;
  }

  const info = newerInfo(stored, own.info, received);
  const mayEditInfo = info === "received" && may({ infoChanged: true });
  if (info === "received" && !mayEditInfo) changes.hasRefused = true;
  if (mayEditInfo) changes.hasNews = true;
  if (info === "stored") changes.lacksSomething = true;
  const infoCount = mayEditInfo
    ? received.counts.info
    : info === "received" && undoesRefused
      ? Math.min(MAX_COUNT, received.counts.info + 1)
      : own.info;

  const isMember = (id: string) => isIn(people[id] ?? 0);
  const members = stored.members.filter(isMember);
  const known = new Set(members);
  return {
    ...changes,
    name: mayEditInfo ? received.name : stored.name,
    members: [...members, ...received.members.filter((id) => isMember(id) && !known.has(id))],
    counts: { people, info: infoCount },
    info: info === "received" && !mayEditInfo ? "stored" : info,
  };
}

/** Two names given at the same moment: the one that sorts last. */
function newerInfo(stored: Group, ownCount: number, received: Required<Roster>): Merged["info"] {
  const { info } = received.counts;
  if (info !== ownCount) {
    return info > ownCount && info - ownCount <= MAX_RISE ? "received" : "stored";
  }
  if (received.name === stored.name) return "same";
  return received.name > stored.name ? "received" : "stored";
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
  const { people, info } = countsOf(group);
  return {
    members: group.members.filter((id) => id !== orvelId),
    counts: { people: { ...people, [orvelId]: left }, info },
  };
}
