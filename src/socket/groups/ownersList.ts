import { verifyGroupCounts } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import {
  enqueueOutboxBatch,
  enqueueOutboxJob,
  loadGroups,
  loadOwnersList,
  mayRepeat,
  perProfile,
  saveGroup,
  saveOwnersList,
} from "@/db/local";
import { findPeer } from "@/store/contacts";
import { showGroup } from "@/store/groups";
import { isNameTooLong } from "@/store/groups/name";
import { isMember, resolveRole } from "@/store/groups/roles";
import { countOf, countsOf } from "@/store/groups/roster";
import type { Group, OwnersList } from "@/types/group";
import { sendSoon } from "../outbox/flush";
import { formerRolesOf } from "./governance";
import { applyClaim, withOwnSignature } from "./metadata";
import { GROUP_META_BODY, type GroupClaim, groupPayload } from "./payload";
import { isRemovalNotice } from "./removalNotice";
import { announce } from "./send";
import { isFoundingList, isOlder, ownerKeyOf, ownersCountsSig } from "./signedList";
import type { Sender } from "./signers";

/**
 * The list that the owner has signed last, kept apart from the group as it has become since. Whoever
 * writes under an older one gets it back: it was missed, or a backup is older.
 */

const ANSWERS_PERIOD_MS = 10 * 60_000;
/** Within that time, to one person. */
const MAX_ANSWERS = 3;
/** Of plain members: in a large group not everybody has to. */
const EXPECTED_ANSWERS = 8;

/** By group and person, epoch ms. */
const answeredAt = perProfile(() => new Map<string, number[]>());

/**
 * The owner tells everybody what the group has become. Who else may change it does so where a list of the
 * owner's lacks something: plain members, where it can be what they have changed themselves.
 */
const tellsPresent = (
  { orvelId }: Identity,
  group: Group,
  claim: GroupClaim,
  senderId: string,
): boolean =>
  group.adminId === orvelId ||
  (group.adminId === senderId &&
    claim.body === GROUP_META_BODY &&
    (resolveRole(group, orvelId) !== "member" ||
      Object.values(group.counts?.changedBy ?? {}).includes(orvelId)));

/** On a restored phone: a backup holds no pictures. */
const lacksPicture = (
  { body, hasPicture, infoCounts, isUncounted }: GroupClaim,
  group: Group,
): boolean =>
  body === GROUP_META_BODY &&
  !isUncounted &&
  !hasPicture &&
  group.avatarImage !== undefined &&
  infoCounts.picture <= countsOf(group).picture;

interface Comparison {
  /** The sender didn't know something of the group as it is here. */
  lacksPresent: boolean;
  /** Nor of the list that the owner has signed last. */
  lacksKept: boolean;
  isNewList: boolean;
}

export function compareLists(
  identity: Identity,
  group: Group,
  claim: GroupClaim,
  senderId: string,
  kept: OwnersList | null,
): Comparison {
  const { name, rosterVersion = 1 } = group;
  const present = { name, counts: countsOf(group), rosterVersion };
  const lacksKept = kept !== null && isOlder(claim, kept, group);
  const countsSig = ownersCountsSig(claim);
  return {
    lacksPresent:
      tellsPresent(identity, group, claim, senderId) &&
      (isOlder(claim, present, group) || lacksPicture(claim, group)),
    lacksKept,
    isNewList:
      !lacksKept &&
      countsSig !== undefined &&
      countsSig !== kept?.countsSig &&
      !isRemovalNotice(claim) &&
      group.adminId !== identity.orvelId,
  };
}

/** Null unless the owner has signed all of it. */
function listIn(
  { id: groupId, createdAt }: Group,
  claim: GroupClaim,
  owner: Sender,
  ownOrvelId: string,
): OwnersList | null {
  const { groupName: name, members, counts, rosterVersion, adminSig } = claim;
  const countsSig = ownersCountsSig(claim);
  if (!members || !counts || !adminSig || !countsSig || isNameTooLong(name)) return null;
  const { people, name: nameCount = 0 } = counts;
  const statement = { groupId, groupName: name, createdAt, people, nameCount };
  const isSigned =
    verifyGroupCounts(statement, countsSig, owner.signingKeyB64 ?? "") &&
    isFoundingList(claim, owner, ownOrvelId);
  return isSigned ? { name, members, counts, rosterVersion, adminSig, countsSig } : null;
}

/** After a message to the group. The caller holds the group's lock. */
export async function compareWithOwner(
  identity: Identity,
  group: Group,
  claim: GroupClaim,
  { orvelId: senderId }: Sender,
): Promise<void> {
  if (group.removed || group.pending) return;
  const { id, adminId = "" } = group;
  const kept = await loadOwnersList(id);
  const comparison = compareLists(identity, group, claim, senderId, kept);
  if (comparison.isNewList) {
    const owner = { orvelId: adminId, signingKeyB64: await ownerKeyOf(identity, group) };
    const list = listIn(group, claim, owner, identity.orvelId);
    if (list) await saveOwnersList(id, list);
  }
  if (countOf(group, senderId) === 0) return; // has never been in the group
  if (!isMember(group, senderId)) {
    if (mayAnswer(id, senderId)) await answerOutsider(identity, group, claim, senderId);
    return;
  }
  // First what the owner has signed: from a moderator an owner takes the new name, but no removal.
  if (kept && comparison.lacksKept && givesBack(identity, group) && mayAnswer(id, senderId)) {
    await giveBack(identity, group, kept, senderId);
  }
  if (comparison.lacksPresent && mayAnswer(id, senderId)) {
    const own = withOwnSignature(identity, group);
    const onlyTo = adminId === identity.orvelId ? [senderId] : undefined;
    await saveGroup(own, await announce(identity, own, { kind: "metadata", onlyTo }));
    showGroup(own);
    sendSoon(identity);
  }
}

const givesBack = ({ orvelId }: Identity, group: Group): boolean =>
  resolveRole(group, orvelId) !== "member" ||
  Math.random() * group.members.length <= EXPECTED_ANSWERS;

/** A message may also have been on its way for longer than the list. */
function mayAnswer(groupId: string, senderId: string): boolean {
  const name = `${groupId} ${senderId}`;
  const isRecent = (time: number) => Math.abs(Date.now() - time) < ANSWERS_PERIOD_MS;
  const times = (answeredAt().get(name) ?? []).filter(isRecent);
  if (times.length >= MAX_ANSWERS) return false;
  answeredAt().set(name, [...times, Date.now()]);
  return true;
}

/**
 * The sender writes as if they were in the group. Somebody who has lost the right to it may have told them
 * so, under a count that no other phone has: it ends with that one's role.
 */
async function answerOutsider(
  identity: Identity,
  group: Group,
  claim: GroupClaim,
  senderId: string,
): Promise<void> {
  const toldCount = claim.counts?.people[senderId] ?? Number.POSITIVE_INFINITY;
  const isMisled = toldCount > countOf(group, senderId);
  const knownRoles = isMisled ? formerRolesOf(identity, group, claim, false) : null;
  const announcement = { kind: "metadata", onlyTo: [senderId], knownRoles } as const;
  await enqueueOutboxBatch(await announce(identity, group, announcement));
  sendSoon(identity);
}

/** To a member. */
async function giveBack(
  identity: Identity,
  group: Group,
  list: OwnersList,
  recipientOrvelId: string,
): Promise<void> {
  const { id: groupId, adminId } = group;
  const asSigned = { ...group, ...list, adminSigBy: adminId, avatarImage: undefined };
  const content = { body: GROUP_META_BODY };
  await enqueueOutboxJob({
    jobId: `owner's list ${groupId} ${recipientOrvelId}`,
    msgId: randomUuid(),
    recipientOrvelId,
    recipientPubkeyB64: (await findPeer(recipientOrvelId))?.publicKeyB64 ?? "",
    payload: await groupPayload(identity, asSigned, content),
    kind: "group",
    groupId,
  });
  sendSoon(identity);
}

/**
 * To the owner, whose phone may be a new one with the identity alone. Where the group has no admins, nobody
 * else has signed a list that could bring it back.
 */
export async function returnToOwner(identity: Identity, ownerId: string): Promise<void> {
  for (const group of await loadGroups()) {
    const { id, adminId, members, removed, pending } = group;
    if (removed || pending || adminId !== ownerId || !members.includes(ownerId)) continue;
    const list = await loadOwnersList(id);
    if (!list || !(await mayRepeat(ownerId, `owner's list ${id}`))) continue;
    await giveBack(identity, group, list, ownerId);
  }
}

/**
 * The user's own group, which isn't on this phone: a member may bring what the user has signed. Null for all
 * else. It may be an old list, from somebody removed since: so no stranger's is taken, and the others are told
 * of it, and answer with what they know.
 */
export async function takeOwnGroup(
  identity: Identity,
  claim: GroupClaim,
  sender: Sender,
): Promise<Group | null> {
  const { orvelId, signingPublicKeyB64: signingKeyB64 } = identity;
  const { groupId: id, adminId, createdAt, members } = claim;
  if (adminId !== orvelId || createdAt === null || !members?.includes(sender.orvelId)) return null;
  const unknown: Group = { id, name: "", members: [], createdAt, adminId };
  if (!listIn(unknown, claim, { orvelId, signingKeyB64 }, orvelId)) return null;
  return applyClaim(identity, unknown, claim, sender);
}

/**
 * On a new phone, behind the profile that says how it is reached: if its groups come from an older
 * backup, the members answer with what has been signed since.
 */
export async function showGroups(identity: Identity): Promise<void> {
  for (const group of await loadGroups()) {
    if (group.removed || group.pending) continue;
    await enqueueOutboxBatch(await announce(identity, group, { kind: "metadata" }));
  }
}
