import { verifyGroupCounts, verifyGroupMetadata } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { findPeer } from "@/store/contacts";
import { decideV2GroupMetadata } from "@/store/groups/decisions";
import { countOf, countsOf, newerOf } from "@/store/groups/roster";
import type { Group, OwnersList } from "@/types/group";
import type { GroupClaim } from "./payload";
import { isRemovalNotice } from "./removalNotice";
import type { Sender } from "./signers";

/** Whose word a list is. What the owner has signed counts, whoever brings it. */

type Known = Pick<Group, "adminId" | "members" | "name" | "rosterVersion">;

/** Whether the sender has signed what the message says of the group's name and members. */
export function isSigned(
  existing: Known | null,
  claim: GroupClaim,
  sender: Sender,
  ownId = "",
): boolean {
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

/** Only the owner's own list can carry it. */
export const ownersCountsSig = ({ countsSig, signerId, adminId }: GroupClaim): string | undefined =>
  (signerId === adminId && countsSig) || undefined;

/** Only the lists of large groups are signed with their version. */
export const hasNewerVersion = (group: Group, { rosterHash, rosterVersion }: GroupClaim): boolean =>
  rosterHash !== null && rosterVersion > (group.rosterVersion ?? 1);

/** Null where it isn't known. A backup doesn't have the one that the owner itself has used. */
export async function ownerKeyOf(
  { orvelId, signingPublicKeyB64 }: Identity,
  { adminId, ownerKeyB64 }: Group,
): Promise<string | null> {
  if (!adminId) return null;
  if (adminId === orvelId) return signingPublicKeyB64;
  return ownerKeyB64 ?? (await findPeer(adminId))?.signingPublicKeyB64 ?? null;
}

/**
 * Whether it is a list of the owner that can change something here. An old one brings nothing, as its
 * counts are lower. A version alone counts as well: whoever writes under a lower one gets the list back.
 */
export function isOwnersNewerList(
  group: Group,
  claim: GroupClaim,
  ownerKeyB64: string | null,
): boolean {
  const { groupId, groupName, createdAt, counts, infoCounts } = claim;
  const countsSig = ownersCountsSig(claim);
  if (!ownerKeyB64 || !group.adminId || claim.adminId !== group.adminId) return false;
  if (!countsSig || !counts || createdAt === null) return false;
  const { people } = counts;
  const known = { value: group.name, count: countsOf(group).name };
  const isNewer =
    hasNewerVersion(group, claim) ||
    group.counts?.changedBy !== undefined ||
    newerOf(known, { value: groupName, count: infoCounts.name }) === "received" ||
    Object.entries(people).some(([id, count]) => count > countOf(group, id));
  const statement = { groupId, groupName, createdAt, people, nameCount: infoCounts.name };
  return isNewer && verifyGroupCounts(statement, countsSig, ownerKeyB64);
}

/** Whether its writer didn't know something of the owner's list, or of the roles. */
export function isOlder(
  claim: GroupClaim,
  { name, counts, rosterVersion }: Pick<OwnersList, "name" | "counts" | "rosterVersion">,
  { govVersion = 0 }: Group,
): boolean {
  if (isRemovalNotice(claim)) {
    const told = Object.entries(claim.counts?.people ?? {});
    return told.some(([id, count]) => count < (counts.people[id] ?? 0));
  }
  if ((claim.governance?.govVersion ?? 0) < govVersion) return true;
  const known = { value: name, count: counts.name ?? 0 };
  const told = { value: claim.groupName, count: claim.infoCounts.name };
  if (newerOf(known, told) === "stored") return true;
  if (!claim.counts) return claim.members === null && claim.rosterVersion < rosterVersion;
  const { people } = claim.counts;
  return Object.entries(counts.people).some(([id, count]) => count > (people[id] ?? 0));
}
