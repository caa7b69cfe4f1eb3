import { verifyGroupMetadata } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { loadOwnersList, perProfile, removeGroupPicture, saveGroup } from "@/db/local";
import { isForeign } from "@/net/homeRelay";
import { dismissNotificationsForChat } from "@/runtime/services";
import { findPeer } from "@/store/contacts";
import { showGroup } from "@/store/groups";
import { decideGovernanceUpdate, decideV2GroupMetadata } from "@/store/groups/decisions";
import { nameAfter } from "@/store/groups/name";
import { can, diffRoster, type Governed, isMember, resolveRole } from "@/store/groups/roles";
import {
  countOf,
  countsOf,
  infoCounts,
  mergeRoster,
  type Newer,
  noteChanges,
  replacedBy,
  withoutRevoked,
} from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import type { Group } from "@/types/group";
import { sendSoon } from "../outbox/flush";
import { GROUP_META_BODY, type GroupClaim } from "./payload";
import { comparePictures, saveGroupAvatarToFile } from "./pictures";
import { isRemovalNotice } from "./removalNotice";
import { announce } from "./send";
import {
  hasNewerVersion,
  isOlder,
  isOwnersNewerList,
  ownerKeyOf,
  ownersCountsSig,
} from "./signedList";

/** What a message changes in a group that is on this phone. */

export interface Sender {
  orvelId: string;
  /** Null where it isn't known. */
  signingKeyB64: string | null;
}

/** How often a phone answers the lists of people without a role with its own, until the app ends. */
const MAX_CORRECTIONS = 20;
const corrections = perProfile(() => new Map<string, number>());

/** Roles and permissions, as the owner has signed them. */
function withGovernance(
  group: Group,
  claim: GroupClaim,
  messenger: Sender,
  ownerKeyB64: string | null,
): Group {
  const isOwner = messenger.orvelId === group.adminId;
  const { govVersion: known = 0 } = group;
  // Who was added by an admin reads the same once more, now under the owner's own key.
  const lastRead = group.ownerKeyB64 ? known : known - 1;
  // The roles in a removal are a version older than the present ones, which may be here.
  const lastOfOwner = isRemovalNotice(claim) ? known - 2 : lastRead;
  const decision = decideGovernanceUpdate({
    groupId: group.id,
    trustedAdminId: group.adminId,
    localGovVersion: isOwner ? lastOfOwner : known,
    claimed: claim.adminId === group.adminId ? claim.governance : null,
    ownerSigningKeyB64: isOwner ? messenger.signingKeyB64 : ownerKeyB64,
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
    // The relay may have named a false one: it stays once the owner itself has used it.
    ...(isOwner && messenger.signingKeyB64 && { ownerKeyB64: messenger.signingKeyB64 }),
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

interface JudgedRoster {
  group: Group;
  /** It undoes what the sender may not change: see `MAX_CORRECTIONS`. */
  isCorrection: boolean;
  /** Nobody has signed these members yet, and this phone's user may. */
  mustTell: boolean;
  takesPicture: boolean;
  /** People outside the group who have to hear of it as well. */
  keptOut: readonly string[];
}

/** Name and members as they are after the message. Null when it changes nothing. */
function withRoster(
  identity: Identity,
  group: Group,
  claim: GroupClaim,
  picture: Newer | null,
  sender: Sender,
  /** Something in the group is no longer as it was stored: see `withoutRevoked`. */
  hasChanged: boolean,
): JudgedRoster | null {
  const isInside = isMember(group, sender.orvelId);
  const hasRole = isInside && resolveRole(group, sender.orvelId) !== "member";
  const mayChange = hasRole || (isInside && can(group, sender.orvelId, "editInfo"));
  const corrects = hasRole || mayCorrect(group, sender.orvelId);
  const formerRoles = corrects ? formerRolesOf(identity, group, claim, isInside) : null;
  if (claim.isUncounted || (claim.members && !claim.counts)) return null;
  if (!mayChange && !formerRoles) return null;
  const merged = mergeRoster(
    // What was written by somebody who has just lost the right to it has reached others as well.
    mayChange ? group : { ...group, admins: [], moderators: [], permissions: undefined },
    {
      name: nameAfter(group.name, claim.groupName),
      members: claim.members ?? group.members,
      counts: { people: countsOf(group).people, ...claim.counts, ...claim.infoCounts },
      picture,
    },
    sender.orvelId,
    formerRoles,
  );
  const { name, members, hasRefused, hasUndone, lacksSomething } = merged;
  const hasNews = merged.hasNews || hasChanged;
  const counts =
    group.adminId === identity.orvelId
      ? merged.counts
      : noteChanges(group, merged, sender.orvelId, {
          people: claim.counts?.people ?? {},
          name: claim.groupName === name ? claim.infoCounts.name : undefined,
          picture: picture === "same" ? claim.infoCounts.picture : undefined,
        });
  const { takesPicture, keptOut } = merged;
  const isCorrection = hasUndone && !hasRole;
  const isAsSigned = !hasRefused && !lacksSomething;
  const changed = { ...group, name, members, counts };
  const countsSig = ownersCountsSig(claim);
  const isBehind = sender.orvelId === group.adminId && hasNewerVersion(group, claim);
  const isKept = group.adminSig && (group.countsSig || !countsSig);
  if (!hasNews && !hasUndone && !isBehind && (!isAsSigned || isKept)) {
    return takesPicture || counts !== merged.counts
      ? { group: changed, isCorrection, mustTell: false, takesPicture, keptOut }
      : null;
  }
  if (isAsSigned) {
    const { adminSig, signerId, rosterVersion } = claim;
    const signature = { adminSig: adminSig ?? undefined, adminSigBy: signerId ?? undefined };
    const signed = { ...changed, ...signature, countsSig, rosterVersion };
    return { group: signed, isCorrection, mustTell: false, takesPicture, keptOut };
  }
  const mayTell =
    corrects &&
    members.includes(identity.orvelId) &&
    resolveRole(changed, identity.orvelId) !== "member";
  return {
    group: {
      ...changed,
      rosterVersion: Math.max(group.rosterVersion ?? 1, claim.rosterVersion) + 1,
      adminSig: undefined,
      adminSigBy: undefined,
      countsSig: undefined,
    },
    isCorrection: isCorrection || (mayTell && !hasRole),
    mustTell: mayTell,
    takesPicture,
    keptOut,
  };
}

/**
 * What an owner decides with an app that counts nothing. Of two such lists nothing says which is the newer one:
 * so what comes late changes nothing, nor does any once the owner has signed counts.
 */
async function withUncountedList(
  group: Group,
  claim: GroupClaim,
  picture: Newer | null,
): Promise<JudgedRoster | null> {
  const { members, body, isUncounted, rosterVersion } = claim;
  if (!isUncounted || !members || body !== GROUP_META_BODY) return null;
  if (await loadOwnersList(group.id)) return null;
  const signature = { adminSig: claim.adminSig ?? undefined, adminSigBy: group.adminId };
  const replaced = replacedBy(group, nameAfter(group.name, claim.groupName), members);
  return {
    group: { ...replaced, ...signature, countsSig: undefined, rosterVersion },
    isCorrection: false,
    mustTell: false,
    takesPicture: claim.avatarImage !== null && picture !== "same",
    keptOut: [],
  };
}

/**
 * What the sender may have been allowed, and others still allow, while the owner knows better. Null on
 * other phones, and where the sender knows as much: what it tells beyond its rights is somebody else's
 * change, whose own list is still to come.
 */
export function formerRolesOf(
  { orvelId, signingPublicKeyB64 }: Identity,
  { id, adminId, govVersion = 0 }: Group,
  { governance }: GroupClaim,
  isInside: boolean,
): Governed | null {
  if (adminId !== orvelId || !governance) return null;
  if (isInside ? governance.govVersion >= govVersion : governance.govVersion > govVersion)
    return null;
  const decision = decideGovernanceUpdate({
    groupId: id,
    trustedAdminId: adminId,
    localGovVersion: governance.govVersion - 1,
    claimed: governance,
    ownerSigningKeyB64: signingPublicKeyB64,
  });
  return decision.kind === "apply" ? { adminId, ...governance } : null;
}

/** Only somebody who has been in the group can have misled others. */
const mayCorrect = (group: Group, orvelId: string): boolean =>
  countOf(group, orvelId) > 0 && (corrections().get(group.id) ?? 0) < MAX_CORRECTIONS;

function noteCorrection({ id }: Group): void {
  corrections().set(id, (corrections().get(id) ?? 0) + 1);
}

/** A picture that can't be kept counts as never received. */
async function withPicture(
  group: Group,
  stored: Group,
  { avatarImage }: GroupClaim,
): Promise<Group> {
  if (!avatarImage) return { ...group, avatarImage: undefined };
  const kept = await saveGroupAvatarToFile(group.id, avatarImage);
  if (kept) return { ...group, avatarImage: kept };
  const counts = countsOf(group);
  return { ...group, counts: { ...counts, ...infoCounts(counts.name, countsOf(stored).picture) } };
}

/** Then an admin may not know how to reach all of them. */
async function isOnSeveralRelays({ members }: Group): Promise<boolean> {
  const contacts = await Promise.all(members.map(findPeer));
  return contacts.some((contact) => contact && isForeign(contact));
}

interface Judged {
  /** With what the message says of roles and permissions. */
  group: Group;
  roster: JudgedRoster | null;
}

/**
 * The user, if they are out: such a notice lacks everybody else, and takes nobody else back, whoever
 * brings it. Unset for a whole list.
 */
const toldOnlyOf = (claim: GroupClaim, { orvelId }: Identity): readonly string[] | undefined => {
  if (!isRemovalNotice(claim)) return undefined;
  return claim.counts && orvelId in claim.counts.people ? [orvelId] : [];
};

/** What the message changes, as far as it may; null for nothing. Nothing is stored. */
async function judge(
  identity: Identity,
  stored: Group,
  claim: GroupClaim,
  messenger: Sender,
  /** A later message of the sender's was read before. */
  isLate = false,
): Promise<Judged | null> {
  const { id, adminId = "" } = stored;
  const ownerKeyB64 = await ownerKeyOf(identity, stored);
  const isBrought = messenger.orvelId !== adminId && isOwnersNewerList(stored, claim, ownerKeyB64);
  const sender = isBrought ? { orvelId: adminId, signingKeyB64: ownerKeyB64 } : messenger;
  const group = isMember(stored, sender.orvelId)
    ? withGovernance(stored, claim, messenger, ownerKeyB64)
    : stored;
  const isSound = isSigned(group, claim, sender);
  // The owner hasn't signed the picture: anybody could have brought another one.
  const pictureFor = (known: Group) =>
    isBrought ? null : comparePictures(known, claim, sender.orvelId);
  let before = group;
  let picture = await pictureFor(group);
  if (isSound && sender.orvelId === adminId && !isLate) {
    const roster = await withUncountedList(group, claim, picture);
    if (roster) return { group, roster };
  }
  if (isSound && sender.orvelId === adminId && claim.counts && group.counts?.changedBy) {
    const kept = await loadOwnersList(id);
    const isOld = kept !== null && isOlder(claim, kept, group); // its owner has restored a backup
    const list = { name: claim.groupName, counts: claim.counts };
    if (!isOld) before = withoutRevoked(group, list, picture, toldOnlyOf(claim, identity));
    if (before !== group) picture = await pictureFor(before);
  }
  const roster = isSound
    ? withRoster(identity, before, claim, picture, sender, before !== group)
    : null;
  return roster || group !== stored ? { group, roster } : null;
}

/** For the parameters of `applyClaim`. */
export const changesNothing = async (...message: Parameters<typeof judge>): Promise<boolean> =>
  (await judge(...message)) === null;

/** Whoever signs a list stands for all that it says. */
export function withOwnSignature(identity: Identity, group: Group): Group {
  const counts = noteChanges(group, { ...group, counts: countsOf(group) }, identity.orvelId);
  return { ...group, counts, ...signMetadata(identity, group) };
}

/** A moderator's list repeats who was removed, and can't remove anybody. An admin would have lost the role. */
const isSaidOut = ({ members, counts }: GroupClaim, group: Group, orvelId: string): boolean =>
  (counts?.people[orvelId] ?? 0) > countOf(group, orvelId) &&
  members?.includes(orvelId) === false &&
  !["owner", "admin"].includes(resolveRole(group, orvelId));

/** Gives the group as it is after the message. The caller holds the group's lock. */
export async function applyClaim(
  identity: Identity,
  stored: Group,
  claim: GroupClaim,
  messenger: Sender,
  isLate?: boolean,
): Promise<Group> {
  const { orvelId } = identity;
  const { govVersion = 0 } = stored;
  const judged = await judge(identity, stored, claim, messenger, isLate);
  if (!judged) return stored;
  let { group } = judged;
  const { roster } = judged;
  if (roster?.isCorrection) noteCorrection(group);
  if (roster) {
    group = { ...roster.group, avatarColor: claim.avatarColor ?? stored.avatarColor };
    if (roster.takesPicture) group = await withPicture(group, stored, claim);
    const isOut = !group.members.includes(orvelId);
    group = { ...group, removed: isOut || undefined, pending: isOut ? undefined : group.pending };
  }

  const passesOn = group.adminId === orvelId && group.counts !== stored.counts;
  // Others may have judged it by other roles, or by what the owner has said since its backup.
  const isOfOtherTimes =
    claim.signerId === orvelId || (claim.governance?.govVersion ?? 0) < govVersion;
  const mustTell =
    roster?.mustTell || (passesOn && (isOfOtherTimes || (await isOnSeveralRelays(group))));
  const signed = mustTell ? withOwnSignature(identity, group) : group;
  const { added, removed } = diffRoster(stored.members, group.members);
  const alsoTo = [...removed, ...(roster?.keptOut ?? [])];
  // Whoever has removed them tells it soon. Until then they get nothing that this message has brought.
  const doubted = signed.members.filter((id) => isSaidOut(claim, signed, id));
  // Whoever has added somebody may not know the newest roles.
  const onlyTo = !mustTell && passesOn && added.length > 0 ? added : undefined;
  const jobs =
    mustTell || onlyTo
      ? await announce(identity, signed, { kind: "metadata", alsoTo, onlyTo, doubted })
      : null;
  await saveGroup(signed, jobs);
  showGroup(signed);
  if (signed.removed && !stored.removed) void dismissNotificationsForChat(signed.id);
  if (jobs) sendSoon(identity);
  if (signed.avatarImage !== stored.avatarImage) await removeGroupPicture(stored.avatarImage);
  return signed;
}
