import { toB64, tryFromB64, utf8 } from "@/utils/encoding";
import { isText } from "@/utils/json";
import { hkdfSHA256, nacl, sha256 } from "../primitives";
import { hashOf, idBytes } from "./bytes";

/**
 * The posts of a channel are sealed with one key. Whoever has the channel's capability can unwrap
 * that key, and derive what the relay wants to see from a member.
 */

export { deriveChannelDeliveryToken } from "../channelDeliveryToken";

const SECRET_BYTES = 32;
const NONCE_BYTES = nacl.secretbox.nonceLength;

export interface WrappedSecret {
  ivB64: string;
  wrappedB64: string;
}

export interface SealedApproval extends WrappedSecret {
  adminEpkB64: string;
}

const need = (secret: Uint8Array, complaint: string): void => {
  if (secret.length !== SECRET_BYTES) throw new Error(complaint);
};

/** The key is wiped. */
function wrap(secret: Uint8Array, key: Uint8Array): WrappedSecret {
  try {
    const iv = nacl.randomBytes(NONCE_BYTES);
    return { ivB64: toB64(iv), wrappedB64: toB64(nacl.secretbox(secret, iv, key)) };
  } finally {
    key.fill(0);
  }
}

/** The key is wiped. */
function unwrap(ivB64: unknown, wrappedB64: unknown, key: Uint8Array): Uint8Array | null {
  try {
    const iv = tryFromB64(ivB64, NONCE_BYTES);
    const wrapped = tryFromB64(wrappedB64);
    const secret = iv && wrapped && nacl.secretbox.open(wrapped, iv, key);
    return secret?.length === SECRET_BYTES ? secret : null;
  } finally {
    key.fill(0);
  }
}

export const generateCEK = (): Uint8Array => nacl.randomBytes(SECRET_BYTES);

export function deriveWrapKey(capability: Uint8Array, channelId: string): Uint8Array {
  need(capability, "deriveWrapKey: capability must be 32 bytes");
  const label = "corvane/CHANNEL_CONTENT_KEY_WRAP";
  return hkdfSHA256(capability, idBytes(channelId), label, SECRET_BYTES);
}

export function wrapCEK(cek: Uint8Array, capability: Uint8Array, channelId: string): WrappedSecret {
  need(cek, "wrapCEK: CEK must be 32 bytes");
  return wrap(cek, deriveWrapKey(capability, channelId));
}

export const unwrapCEK = (
  ivB64: unknown,
  wrappedB64: unknown,
  capability: Uint8Array,
  channelId: string,
): Uint8Array | null => unwrap(ivB64, wrappedB64, deriveWrapKey(capability, channelId));

/** All that the relay ever has of a token that it can check. */
export const hashChannelDeliveryToken = (token: string): string => toB64(hashOf(token));

export function verifyChannelDeliveryToken(token: unknown, expectedHashB64: unknown): boolean {
  const expected = tryFromB64(expectedHashB64);
  if (!isText(token) || !expected) return false;
  const hash = sha256(utf8(token));
  if (expected.length === hash.length) return nacl.verify(hash, expected);
  nacl.verify(hash, hash); // costs as much as a real comparison
  return false;
}

/** Made by an applicant, for one application. */
export const generateJoinEphemeral = nacl.box.keyPair;

/** Both sides compute the same one. */
function approvalWrapKey(theirPublic: Uint8Array, mySecret: Uint8Array, channelId: string) {
  const shared = nacl.box.before(theirPublic, mySecret);
  const key = hkdfSHA256(shared, idBytes(channelId), "corvane/APPROVAL_WRAP", SECRET_BYTES);
  shared.fill(0);
  return key;
}

/** Hands the capability to one applicant. */
export function sealApprovalCapability(
  capability: Uint8Array,
  joinEpkB64: string,
  channelId: string,
): SealedApproval {
  need(capability, "sealApprovalCapability: capability must be 32 bytes");
  const joinEpk = tryFromB64(joinEpkB64, SECRET_BYTES);
  if (!joinEpk) throw new Error("sealApprovalCapability: bad joinEpk");
  const { publicKey, secretKey } = nacl.box.keyPair();
  try {
    const sealed = wrap(capability, approvalWrapKey(joinEpk, secretKey, channelId));
    return { adminEpkB64: toB64(publicKey), ...sealed };
  } finally {
    secretKey.fill(0);
  }
}

/** `sealed` as it came. */
export function openApprovalCapability(
  sealed: Partial<Record<keyof SealedApproval, unknown>>,
  joinSecretKey: Uint8Array,
  channelId: string,
): Uint8Array | null {
  try {
    const adminEpk = tryFromB64(sealed.adminEpkB64, SECRET_BYTES);
    if (!adminEpk) return null;
    const key = approvalWrapKey(adminEpk, joinSecretKey, channelId);
    return unwrap(sealed.ivB64, sealed.wrappedB64, key);
  } catch {
    return null;
  }
}
