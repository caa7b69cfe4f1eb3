import {
  computeRosterHash,
  verifyGroupGovernance,
  verifyGroupMetadataV2,
} from "@/crypto/groupSignatures";
import type { Group, GroupPermissions } from "@/types/group";

/** What becomes of the metadata and the governance that a group message claims. */

export { computeRosterHash };

type Change = Pick<Group, "members" | "name">;

interface MetadataClaim {
  groupId: string;
  groupName: string;
  /** Only where the message carries the list. */
  members?: string[];
  adminId?: string;
  adminSig?: string;
  rosterHash: string;
  rosterVersion: number;
  createdAt?: number;
}

interface MetadataFacts {
  /** The group as it is stored. */
  existing: Pick<Group, "adminId" | "members" | "name" | "rosterVersion"> | null;
  localOrvelId: string;
  senderId: string;
  /** Who signed the metadata; the owner when missing. */
  signerId?: string;
  claimed: MetadataClaim;
  /** The signer's. */
  adminSigningKeyB64?: string | null;
  /** For a signer who isn't the owner. */
  delegateMayCreate: boolean;
  delegateMayApply?: (change: Change) => boolean;
}

export type GroupMetadataDecision =
  | { kind: "drop" }
  | { kind: "reject" }
  | {
      kind: "createGroup";
      name: string;
      members: string[];
      createdAt: number;
      adminId: string;
      adminSig: string;
      rosterVersion: number;
    }
  | {
      kind: "updateRoster";
      name: string;
      members: string[];
      adminSig: string;
      rosterVersion: number;
    }
  | { kind: "updateNameOnly"; name: string; adminSig: string }
  | { kind: "renderOnly" };

/**
 * For groups so large that their messages carry a hash in place of the member list. Whether a signature
 * holds is judged here; who may rename the group or change its members, by `mergeRoster`.
 */
export function decideV2GroupMetadata(facts: MetadataFacts): GroupMetadataDecision {
  const { existing, claimed, senderId, adminSigningKeyB64 } = facts;
  const { groupId, groupName: name, members, adminId, adminSig, createdAt } = claimed;
  const { rosterHash, rosterVersion } = claimed;
  const signerId = facts.signerId ?? adminId;
  const isDelegated = signerId !== undefined && signerId !== adminId;

  /** The claim with what makes it valid; null when the signature doesn't hold. */
  const signed = () => {
    if (!adminId || !adminSig || typeof createdAt !== "number" || !adminSigningKeyB64) return null;
    const statement = { groupId, groupName: name, rosterHash, rosterVersion, createdAt };
    const isValid = verifyGroupMetadataV2(statement, adminSig, adminSigningKeyB64);
    return isValid ? { adminId, adminSig, createdAt } : null;
  };

  if (!existing) {
    if (!members) return { kind: "drop" };
    if (computeRosterHash(members) !== rosterHash) return { kind: "reject" };
    const valid = signed();
    if (!valid || !members.includes(facts.localOrvelId)) return { kind: "reject" };
    if (isDelegated && (senderId !== signerId || !facts.delegateMayCreate)) {
      return { kind: "reject" };
    }
    return { kind: "createGroup", name, members, rosterVersion, ...valid };
  }

  const isAdmissible = (change: Change): boolean =>
    Boolean(existing.adminId) &&
    adminId === existing.adminId &&
    senderId === signerId &&
    (!isDelegated || facts.delegateMayApply?.(change) === true);

  if (members) {
    const isSound = computeRosterHash(members) === rosterHash && isAdmissible({ members, name });
    const valid = isSound ? signed() : null;
    if (!valid) return { kind: "renderOnly" };
    return { kind: "updateRoster", name, members, adminSig: valid.adminSig, rosterVersion };
  }

  const valid = signed();
  const isForStoredRoster =
    rosterVersion <= (existing.rosterVersion ?? 1) &&
    rosterHash === computeRosterHash(existing.members);
  const renames =
    valid &&
    isForStoredRoster &&
    name !== existing.name &&
    isAdmissible({ members: existing.members, name });
  return renames
    ? { kind: "updateNameOnly", name, adminSig: valid.adminSig }
    : { kind: "renderOnly" };
}

export interface GovernanceClaim {
  admins: string[];
  moderators: string[];
  permissions: GroupPermissions;
  govSig: string;
  govVersion: number;
}

export type GovernanceDecision =
  { kind: "skip" | "stale" | "reject" } | ({ kind: "apply" } & GovernanceClaim);

/** Roles and permissions are the owner's to decide, and only newer ones count. */
export function decideGovernanceUpdate(facts: {
  groupId: string;
  trustedAdminId?: string | null;
  localGovVersion: number;
  claimed?: GovernanceClaim | null;
  ownerSigningKeyB64?: string | null;
}): GovernanceDecision {
  const { groupId, trustedAdminId, localGovVersion, claimed, ownerSigningKeyB64 } = facts;
  if (!claimed || !trustedAdminId || !ownerSigningKeyB64) return { kind: "skip" };
  if (!(claimed.govVersion > localGovVersion)) return { kind: "stale" };
  const { govSig, ...governance } = claimed;
  const statement = { groupId, ownerId: trustedAdminId, ...governance };
  return verifyGroupGovernance(statement, govSig, ownerSigningKeyB64)
    ? { kind: "apply", ...claimed }
    : { kind: "reject" };
}
