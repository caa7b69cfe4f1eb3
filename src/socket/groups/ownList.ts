import { verifyGroupCounts } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { countOf, countsOf } from "@/store/groups/roster";
import type { Group } from "@/types/group";
import type { GroupClaim } from "./payload";

/** Only the owner's own list can carry it. */
export const ownersCountsSig = ({ countsSig, signerId, adminId }: GroupClaim): string | undefined =>
  (signerId === adminId && countsSig) || undefined;

/** Only the lists of large groups are signed with their version. */
export const hasNewerVersion = (group: Group, { rosterHash, rosterVersion }: GroupClaim): boolean =>
  rosterHash !== null && rosterVersion > (group.rosterVersion ?? 1);

/**
 * On the phone of an owner who has restored an older backup: what was signed here since comes back with
 * the message of any member. An old list brings nothing, as its counts are lower. A version alone counts
 * as well: members give the list back for as long as the owner writes under a lower one.
 */
export function isOwnNewerList(
  { orvelId, signingPublicKeyB64 }: Identity,
  group: Group,
  claim: GroupClaim,
): boolean {
  const { groupId, groupName, createdAt, counts, infoCounts } = claim;
  const countsSig = ownersCountsSig(claim);
  if (group.adminId !== orvelId || claim.adminId !== orvelId) return false;
  if (!countsSig || !counts || createdAt === null) return false;
  const { people } = counts;
  const isNewer =
    hasNewerVersion(group, claim) ||
    infoCounts.name > (countsOf(group).name ?? 0) ||
    Object.entries(people).some(([id, count]) => count > countOf(group, id));
  const statement = { groupId, groupName, createdAt, people, nameCount: infoCounts.name };
  return isNewer && verifyGroupCounts(statement, countsSig, signingPublicKeyB64);
}
