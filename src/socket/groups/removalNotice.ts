import { signGroupGovernance } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { canSignMetadata, effectivePermissions, type Governed } from "@/store/groups/roles";
import { countOf } from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import type { Group } from "@/types/group";
import type { GroupClaim } from "./payload";

/**
 * What somebody outside a group is told of it: that they are out, and who says so. It is a list of these
 * two, without name and picture.
 */

/**
 * Also false for people who have never been in the group, and for what another one has changed: it ends
 * with that one's role, and the signer's word would stay.
 */
export const maySayRemoved = (group: Group, signerId: string, orvelId: string): boolean =>
  countOf(group, orvelId) > 0 &&
  (group.counts?.changedBy?.[orvelId] ?? signerId) === signerId &&
  canSignMetadata(group, signerId, { removed: [orvelId] });

/**
 * Of the roles that somebody goes by, those that still hold, and nobody new. They are older than the
 * present ones: wherever both arrive, the whole roles count.
 */
function rolesLeft(identity: Identity, group: Group, known: Governed) {
  const { id: groupId, members, admins, moderators, govVersion = 0 } = group;
  // Whoever leaves keeps the role for a return.
  const stillIn = (ids: string[] = []) => ids.filter((id) => members.includes(id));
  const roles = {
    admins: stillIn(known.admins).filter((id) => admins?.includes(id)),
    moderators: stillIn(known.moderators).filter((id) => moderators?.includes(id)),
    permissions: effectivePermissions(known),
    govVersion: govVersion - 1,
  };
  const statement = { groupId, ownerId: identity.orvelId, ...roles };
  return { ...roles, govSig: signGroupGovernance(statement, identity.signingSecretKey) };
}

/** Null where this phone's user can't say so. `knownRoles`: only the owner can answer them. */
export function removalNotice(
  identity: Identity,
  group: Group,
  orvelId: string,
  knownRoles?: Governed | null,
): Group | null {
  const { id, createdAt, adminId } = group;
  if (!maySayRemoved(group, identity.orvelId, orvelId)) return null;
  const members = [identity.orvelId];
  const people = Object.fromEntries([...members, orvelId].map((one) => [one, countOf(group, one)]));
  const notice = { id, createdAt, adminId, name: "", members, counts: { people, info: 0 } };
  return {
    ...notice,
    ...signMetadata(identity, notice),
    ...(knownRoles && rolesLeft(identity, group, knownRoles)),
  };
}

/** It says nothing of anybody else, nor of the name. */
export const isRemovalNotice = ({ groupName, members, counts }: GroupClaim): boolean =>
  groupName === "" && members?.length === 1 && counts !== null;
