import { verifyGroupCounts } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { countOf, countsOf } from "@/store/groups/roster";
import type { Group } from "@/types/group";
import type { GroupClaim } from "./payload";

/** Only the owner's own list can carry it. */
export const ownersCountsSig = ({ countsSig, signerId, adminId }: GroupClaim): string | undefined =>
  (signerId === adminId && countsSig) || undefined;

/**
 * On the phone of an owner who has restored an older backup: what was signed here since comes back with
 * the message of any member. An old list brings nothing, as its counts are lower.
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
    infoCounts.name > (countsOf(group).name ?? 0) ||
    Object.entries(people).some(([id, count]) => count > countOf(group, id));
  const statement = { groupId, groupName, createdAt, people, nameCount: infoCounts.name };
  return isNewer && verifyGroupCounts(statement, countsSig, signingPublicKeyB64);
}
