import { GROUP_RIGHTS, type GroupPermissions } from "@/types/group";
import { fromB64, toB64, toHex, utf8 } from "@/utils/encoding";
import { sha256, verifyDetached } from "./primitives";
import { type VaultKey, vault } from "./vault";

/**
 * No server knows what a group is called, who belongs to it and who may do what: the signatures of
 * its people say so. The exact bytes that they sign are built here.
 */

interface GroupNames {
  groupId: string;
  groupName: string;
  /** Epoch ms. */
  createdAt: number;
}

interface GroupMetadata extends GroupNames {
  members: readonly string[];
}

/** Of a large group: the hash stands for its members. */
interface GroupMetadataV2 extends GroupNames {
  rosterHash: string;
  rosterVersion: number;
}

interface GroupGovernance {
  groupId: string;
  ownerId: string;
  admins: readonly string[];
  moderators: readonly string[];
  permissions: GroupPermissions;
  govVersion: number;
}

/** Of the owner. Without it, somebody removed could bring an old list back under higher counts. */
interface GroupCounting extends GroupNames {
  people: Readonly<Record<string, number>>;
  nameCount: number;
}

interface GroupDissolution {
  groupId: string;
  adminId: string;
  createdAt: number;
}

const SIGNATURE_LENGTH = 64;
const PUBLIC_KEY_LENGTH = 32;

const sorted = (ids: readonly string[]): string[] => {
  if (!Array.isArray(ids)) throw new TypeError("not a list of ids");
  return [...ids].sort();
};

const bytesOf = (...elements: unknown[]): Uint8Array => utf8(JSON.stringify(elements));

/** The same for every order of the members. */
export const computeRosterHash = (members: readonly string[]): string =>
  toHex(sha256(utf8(JSON.stringify(sorted(members)))));

export const canonicalGroupBytes = (group: GroupMetadata): Uint8Array =>
  bytesOf("orvel.group.v1", group.groupId, group.groupName, sorted(group.members), group.createdAt);

export const canonicalGroupBytesV2 = (group: GroupMetadataV2): Uint8Array =>
  bytesOf(
    "orvel.group.v2",
    group.groupId,
    group.groupName,
    group.rosterHash,
    group.rosterVersion,
    group.createdAt,
  );

export const canonicalGroupGovBytes = (governance: GroupGovernance): Uint8Array =>
  bytesOf(
    "orvel.group.gov.v1",
    governance.groupId,
    governance.ownerId,
    sorted(governance.admins),
    sorted(governance.moderators),
    Object.values(GROUP_RIGHTS).map((right) => governance.permissions[right]),
    governance.govVersion,
  );

const canonicalGroupCountBytes = (counting: GroupCounting): Uint8Array =>
  bytesOf(
    "orvel.group.counts.v1",
    counting.groupId,
    counting.groupName,
    sorted(Object.keys(counting.people)).map((id) => [id, counting.people[id]]),
    counting.nameCount,
    counting.createdAt,
  );

export const canonicalGroupDissolveBytes = (dissolution: GroupDissolution): Uint8Array =>
  bytesOf(
    "orvel.group.dissolve.v1",
    dissolution.groupId,
    dissolution.adminId,
    dissolution.createdAt,
  );

const signer =
  <Statement>(canonicalBytes: (statement: Statement) => Uint8Array) =>
  (statement: Statement, signingKey: VaultKey): string =>
    toB64(vault.sign(signingKey, canonicalBytes(statement)));

/** What was received may be of any kind, whatever its type says: the answer is false then. */
const verifier =
  <Statement>(canonicalBytes: (statement: Statement) => Uint8Array) =>
  (statement: Statement, signatureB64: string, signingPublicKeyB64: string): boolean => {
    try {
      const signature = fromB64(signatureB64);
      const publicKey = fromB64(signingPublicKeyB64);
      return (
        signature.length === SIGNATURE_LENGTH &&
        publicKey.length === PUBLIC_KEY_LENGTH &&
        verifyDetached(canonicalBytes(statement), signature, publicKey)
      );
    } catch {
      return false;
    }
  };

export const signGroupMetadata = signer(canonicalGroupBytes);
export const signGroupMetadataV2 = signer(canonicalGroupBytesV2);
export const signGroupGovernance = signer(canonicalGroupGovBytes);
export const signGroupCounts = signer(canonicalGroupCountBytes);
export const signGroupDissolve = signer(canonicalGroupDissolveBytes);

export const verifyGroupMetadata = verifier(canonicalGroupBytes);
export const verifyGroupMetadataV2 = verifier(canonicalGroupBytesV2);
export const verifyGroupGovernance = verifier(canonicalGroupGovBytes);
export const verifyGroupCounts = verifier(canonicalGroupCountBytes);
export const verifyGroupDissolve = verifier(canonicalGroupDissolveBytes);
