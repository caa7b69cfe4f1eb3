import { verifyGroupMetadata } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { perProfile, removeGroupPicture, saveGroup } from "@/db/local";
import { isForeign } from "@/net/homeRelay";
import { findPeer } from "@/store/contacts";
import { showGroup } from "@/store/groups";
import { decideGovernanceUpdate, decideV2GroupMetadata } from "@/store/groups/decisions";
import { canSignMetadata, resolveRole } from "@/store/groups/roles";
import { countOf, countsOf, mergeRoster } from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import type { Group } from "@/types/group";
import type { GroupClaim } from "./payload";
import { holdsOver, saveGroupAvatarToFile } from "./pictures";
import { announce, sendAnnouncementsSoon } from "./send";

/** What a message changes in a group that is on this phone. */

export interface Sender {
  orvelId: string;
  /** Null where it isn't known. */
  signingKeyB64: string | null;
}

/** How often the owner's phone answers those who may change nothing, until the app ends. */
const MAX_ANSWERS = 20;
const answersGiven = perProfile(() => new Map<string, number>());

export const isMember = ({ members, adminId }: Group, orvelId: string): boolean =>
  members.includes(orvelId) || adminId === orvelId;

/** Roles and permissions, as the owner has signed them. */
function withGovernance(group: Group, claim: GroupClaim, sender: Sender): Group {
  const isOwner = sender.orvelId === group.adminId;
  const { govVersion: known = 0 } = group;
  const decision = decideGovernanceUpdate({
    groupId: group.id,
    trustedAdminId: group.adminId,
    // Who was added by an admin reads the same once more, now under the owner's own key.
    localGovVersion: isOwner && !group.ownerKeyB64 ? known - 1 : known,
    claimed: claim.adminId === group.adminId ? claim.governance : null,
    // The relay may have named a false key: it counts once the owner itself has used it.
    ownerSigningKeyB64: isOwner ? sender.signingKeyB64 : group.ownerKeyB64,
  });
  if (decision.kind !== "apply") return group;
  const { admins, moderators, permissions, govSig, govVersion } = decision;
  return {
    ...group,
    admins: admins.length > 0 ? admins : undefined,
    moderators: moderators.length > 0 ? moderators : undefined,
    permissions,
    govSig,
    govVersion,
    ...(isOwner && sender.signingKeyB64 && { ownerKeyB64: sender.signingKeyB64 }),
  };
}

type Known = Pick<Group, "adminId" | "members" | "name" | "rosterVersion">;

/** Whether the sender has signed what the message says of the group's name and members. */
function isSigned(existing: Known | null, claim: GroupClaim, sender: Sender, ownId = ""): boolean {
  const { adminId, adminSig, createdAt, groupId, groupName, members, rosterHash } = claim;
  const { signingKeyB64, orvelId: senderId } = sender;
  if (!adminId || !adminSig || createdAt === null || !signingKeyB64) return false;
  if (claim.signerId !== senderId || (existing && adminId !== existing.adminId)) return false;
  if (rosterHash === null) {
    const statement = { groupId, groupName, members: members ?? [], createdAt };
    return members !== null && verifyGroupMetadata(statement, adminSig, signingKeyB64);
  }
  const decision = decideV2GroupMetadata({
    existing,
    localOrvelId: ownId,
    senderId,
    signerId: claim.signerId,
    claimed: { ...claim, members: members ?? undefined, adminId, adminSig, rosterHash, createdAt },
    adminSigningKeyB64: signingKeyB64,
    // What a signer who isn't the owner may do is judged person by person.
    delegateMayCreate: true,
    delegateMayApply: () => true,
  });
  return ["createGroup", "updateRoster", "updateNameOnly"].includes(decision.kind);
}

/** For a group that isn't on this phone. */
export const isFoundingList = (claim: GroupClaim, sender: Sender, ownOrvelId: string): boolean =>
  isSigned(null, claim, sender, ownOrvelId);

interface RosterChange {
  group: Group;
  /** Nobody has signed these members yet, and this phone's user may. */
  mustTell: boolean;
  /** The sender may choose it, and has sent one or taken it away. */
  takesPicture: boolean;
}

const MAY_EDIT = { added: [], removed: [], infoChanged: true };

/** Name and members as they are after the message. Null when it changes nothing. */
function withRoster(
  group: Group,
  claim: GroupClaim,
  sender: Sender,
  ownOrvelId: string,
): RosterChange | null {
  const isOwner = group.adminId === ownOrvelId;
  const isInside = isMember(group, sender.orvelId);
  const mayChange = isInside && resolveRole(group, sender.orvelId) !== "member";
  const answers = isOwner && (!isInside || hasOldRoles(group, claim));
  if (claim.members && !claim.counts) return null;
  if (!mayChange && !(answers && mayAnswer(group, sender.orvelId))) return null;
  const merged = mergeRoster(
    // What was written by somebody who has just lost the right to it has reached others as well.
    mayChange ? group : { ...group, admins: [], moderators: [] },
    {
      name: claim.groupName,
      members: claim.members ?? group.members,
      counts: claim.counts ?? { ...countsOf(group), info: claim.infoCount },
    },
    sender.orvelId,
    answers,
  );
  const { name, members, counts, hasNews, hasRefused, lacksSomething, info } = merged;
  const undoes = answers && hasRefused;
  if (undoes && !mayChange) noteAnswer(group);
  const isAsSigned = !hasRefused && !lacksSomething;
  const takesPicture =
    (claim.avatarImage !== null || (info === "received" && !claim.hasPicture)) &&
    info !== "stored" &&
    mayChange &&
    canSignMetadata(group, sender.orvelId, MAY_EDIT);
  const changes = hasNews || undoes || (isAsSigned && !group.adminSig);
  if (!changes) return takesPicture ? { group, mustTell: false, takesPicture } : null;

  const changed = { ...group, name, members, counts };
  if (isAsSigned) {
    const { adminSig, signerId, rosterVersion } = claim;
    const signature = { adminSig: adminSig ?? undefined, adminSigBy: signerId ?? undefined };
    return { group: { ...changed, ...signature, rosterVersion }, mustTell: false, takesPicture };
  }
  const isIn = members.includes(ownOrvelId);
  return {
    group: {
      ...changed,
      rosterVersion: Math.max(group.rosterVersion ?? 1, claim.rosterVersion) + 1,
      adminSig: undefined,
      adminSigBy: undefined,
    },
    mustTell: isIn && resolveRole(changed, ownOrvelId) !== "member",
    takesPicture,
  };
}

/**
 * Others may have taken the change as well. With the present roles they haven't: a moderator's list
 * tells of an admin's removals, too, and the admin's own is still to come.
 */
const hasOldRoles = ({ govVersion = 0 }: Group, { governance }: GroupClaim): boolean =>
  (governance?.govVersion ?? 0) < govVersion;

/** Only somebody who has been in the group can have misled others. */
const mayAnswer = (group: Group, orvelId: string): boolean =>
  countOf(group, orvelId) > 0 && (answersGiven().get(group.id) ?? 0) < MAX_ANSWERS;

function noteAnswer({ id }: Group): void {
  answersGiven().set(id, (answersGiven().get(id) ?? 0) + 1);
}

async function pictureAfter(
  group: Group,
  { avatarImage, hasPicture, infoCount }: GroupClaim,
  isNewer: boolean,
): Promise<string | undefined> {
  if (!hasPicture && isNewer && infoCount > 0) return undefined;
  if (!avatarImage) return group.avatarImage;
  if (!isNewer && !(await holdsOver(avatarImage, group.avatarImage))) return group.avatarImage;
  return (await saveGroupAvatarToFile(group.id, avatarImage)) ?? group.avatarImage;
}

/** Then an admin may not know how to reach all of them. */
async function isOnSeveralRelays({ members }: Group): Promise<boolean> {
  const contacts = await Promise.all(members.map(findPeer));
  return contacts.some((contact) => contact && isForeign(contact));
}

/** Gives the group as it is after the message. The caller holds the group's lock. */
export async function applyClaim(
  identity: Identity,
  stored: Group,
  claim: GroupClaim,
  sender: Sender,
): Promise<Group> {
  const { orvelId } = identity;
  let group = isMember(stored, sender.orvelId) ? withGovernance(stored, claim, sender) : stored;
  const roster = isSigned(group, claim, sender) ? withRoster(group, claim, sender, orvelId) : null;
  if (roster) {
    const isNewer = (roster.group.counts?.info ?? 0) > (stored.counts?.info ?? 0);
    group = {
      ...roster.group,
      avatarColor: claim.avatarColor ?? stored.avatarColor,
      ...(roster.takesPicture && { avatarImage: await pictureAfter(stored, claim, isNewer) }),
    };
    const isOut = !group.members.includes(orvelId);
    group = { ...group, removed: isOut || undefined, pending: isOut ? undefined : group.pending };
  }
  if (group === stored) return stored;

  const passesOn = group.adminId === orvelId && group.counts !== stored.counts;
  const mustTell = roster?.mustTell || (passesOn && (await isOnSeveralRelays(group)));
  const signed = mustTell ? { ...group, ...signMetadata(identity, group) } : group;
  const alsoTo = stored.members.filter((id) => !group.members.includes(id));
  const jobs = mustTell ? await announce(identity, signed, { kind: "metadata", alsoTo }) : null;
  await saveGroup(signed, jobs);
  showGroup(signed);
  if (jobs) sendAnnouncementsSoon(identity);
  if (signed.avatarImage !== stored.avatarImage) await removeGroupPicture(stored.avatarImage);
  return signed;
}
