import {
  computeRosterHash,
  signGroupCounts,
  signGroupGovernance,
  signGroupMetadata,
  signGroupMetadataV2,
} from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { relayNow } from "@/net/relayClock";
import type { Group } from "@/types/group";
import { canSignMetadata, diffRoster, effectivePermissions } from "./roles";
import { countsOf } from "./roster";

export { computeRosterHash };

/** Above this number of members a hash stands for the list. */
export const LARGE_GROUP_THRESHOLD = 64;

export const isLarge = ({ members }: Pick<Group, "members">): boolean =>
  members.length > LARGE_GROUP_THRESHOLD;

type MetadataSignature = Required<Pick<Group, "adminId" | "adminSig" | "adminSigBy">> &
  Pick<Group, "countsSig">;

/** Over name and members as they are in the group. */
export function signMetadata(identity: Identity, group: Group): MetadataSignature {
  const { id: groupId, name: groupName, members, createdAt } = group;
  const names = { groupId, groupName, createdAt };
  const { signingSecretKey: key, orvelId } = identity;
  const adminSig = isLarge(group)
    ? signGroupMetadataV2(
        {
          ...names,
          rosterHash: computeRosterHash(members),
          rosterVersion: group.rosterVersion ?? 1,
        },
        key,
      )
    : signGroupMetadata({ ...names, members }, key);
  const { adminId = orvelId } = group;
  const { people, name: nameCount } = countsOf(group);
  const countsSig =
    adminId === orvelId ? signGroupCounts({ ...names, people, nameCount }, key) : undefined;
  return { adminId, adminSig, adminSigBy: orvelId, countsSig };
}

/** For a change by the user. Null when that isn't the user's right. */
export function signChange(
  identity: Identity,
  next: Group,
  previous: Group,
): MetadataSignature | null {
  const { orvelId } = identity;
  const infoChanged = next.name !== previous.name || next.avatarImage !== previous.avatarImage;
  const change = { ...diffRoster(previous.members, next.members), infoChanged };
  const isOwner = (next.adminId ?? orvelId) === orvelId;
  return isOwner || canSignMetadata(previous, orvelId, change)
    ? signMetadata(identity, next)
    : null;
}

type SignedGovernance = Required<Pick<Group, "permissions" | "govSig" | "govVersion">>;

/** Null for everybody but the owner. */
export function signGovernance(identity: Identity, group: Group): SignedGovernance | null {
  const { adminId, admins = [], moderators = [] } = group;
  if (!adminId || adminId !== identity.orvelId) return null;
  const permissions = effectivePermissions(group);
  // What is decided after a restore is newer than all that the backup doesn't know.
  const govVersion = Math.max((group.govVersion ?? 0) + 1, Math.round(relayNow()));
  const statement = {
    groupId: group.id,
    ownerId: adminId,
    admins,
    moderators,
    permissions,
    govVersion,
  };
  const govSig = signGroupGovernance(statement, identity.signingSecretKey);
  return { permissions, govSig, govVersion };
}
