import type { Identity } from "@/crypto/identity";
import { decideGovernanceUpdate } from "@/store/groups/decisions";
import type { Governed } from "@/store/groups/roles";
import type { Group } from "@/types/group";
import type { GroupClaim } from "./payload";
import { isRemovalNotice } from "./removalNotice";
import type { Sender } from "./signers";

/** Roles and permissions that come with a message. They count as the owner has signed them, whoever brings them. */

/** The group with those, where they are newer than what is known here. */
export function withGovernance(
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
