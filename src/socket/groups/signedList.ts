import { verifyGroupCounts } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { findPeer } from "@/store/contacts";
import { countOf, countsOf, newerOf } from "@/store/groups/roster";
import type { Group, OwnersList } from "@/types/group";
import type { GroupClaim } from "./payload";
import { isRemovalNotice } from "./removalNotice";

/** What the owner has signed counts, whoever brings it. */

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
