/*
 * Derives the root key of a session on both ends. The sender checks the signed prekey, makes an
 * ephemeral key pair and collects three or four Diffie-Hellman secrets, plus an ML-KEM one when
 * the bundle has a post-quantum prekey. The receiver computes the same secrets from the other
 * halves of the key pairs. Both must join them in the same order and under the same info label, or
 * their root keys differ with no error raised here. The collected secrets are wiped even when a
 * step throws.
 */
import { concatBytes, fromB64, toB64 } from "@/utils/encoding";
import type { Identity } from "./identity";
import { hkdfSHA256, ml_kem768, nacl, verifyDetached } from "./primitives";
import { decapsulateWith, dhWith, isVaultKey, type KeyRef } from "./ratchet";
import { MLKEM_CT, MLKEM_PUB, MLKEM_SEC } from "./ratchetCodec";

/** The key agreement that opens a session with someone who may be offline. */

const KEY_BYTES = 32;
const SIGNATURE_BYTES = 64;
const SALT = new Uint8Array(32);
/** Stands before the shared secrets, so that they can't be the encoding of a curve point. */
const DOMAIN = new Uint8Array(32).fill(0xff);
/**
 * Version 1 with a one-time prekey and version 2 without one both feed four secrets to HKDF; the
 * separate labels keep their root keys apart.
 */
const INFO = "CorvaneX3DH";
const INFO_PQ = "CorvanePQXDH";

export interface PublicPreKey {
  keyId: number;
  publicKeyB64: string;
}

export interface SignedPublicPreKey extends PublicPreKey {
  /** By the identity's signing key, over the raw public key. */
  signatureB64: string;
}

/** What a relay hands out, with the identity keys that this phone knows. */
export interface PreKeyBundle {
  identityKeyB64: string;
  signingPublicKeyB64?: string;
  signedPreKey: SignedPublicPreKey;
  oneTimePreKey?: PublicPreKey | null;
  pqSignedPreKey?: SignedPublicPreKey | null;
}

interface X3dhResult {
  /** The caller wipes it. */
  rootKey: Uint8Array;
  myEphemeralPublicKeyB64: string;
  /** 2 with the post-quantum part. */
  version: 1 | 2;
  pqCiphertextB64?: string;
}

type DhStep = "DH1" | "DH2" | "DH3" | "DH4";
/** Marks a secret to be wiped when the agreement ends. */
type Keep = (secret: Uint8Array) => Uint8Array;

/**
 * `work` must be synchronous: a promise would be returned at once and the secrets zeroed while it
 * still ran. Nor may it return a kept array, which is zeroed before the caller sees it.
 */
function withSecrets<T>(work: (keep: Keep) => T): T {
  const secrets: Uint8Array[] = [];
  try {
    return work((secret) => {
      secrets.push(secret);
      return secret;
    });
  } finally {
    for (const secret of secrets) secret.fill(0);
  }
}

function dh(step: DhStep, own: KeyRef, peerPublicKey: Uint8Array): Uint8Array {
  try {
    return dhWith(own, peerPublicKey);
  } catch (error) {
    // Matches the text of the error from dhWith, so a rewording there would end this translation.
    // Other failures pass unchanged.
    if (!(error instanceof Error && error.message.includes("low-order point"))) throw error;
    throw new Error(`X3DH: all-zero ${step} shared secret — low-order point attack`);
  }
}

function needNonZero(sharedSecret: Uint8Array, step: string): void {
  // ORs the bytes together without stopping early: 0, 4, 1 gives 5, and only zeros give 0. An
  // empty array also gives 0 and is refused.
  if (sharedSecret.reduce((bits, byte) => bits | byte, 0) === 0) {
    throw new Error(`PQXDH: all-zero ${step} shared secret`);
  }
}

/**
 * The joined copy contains all the secrets, so it is kept for wiping too. The root key isn't,
 * because the caller still needs it.
 */
const rootKeyOf = (keep: Keep, secrets: Uint8Array[], info: string): Uint8Array =>
  hkdfSHA256(keep(concatBytes(DOMAIN, ...secrets)), SALT, info, KEY_BYTES);

export function performX3DH(
  identity: Pick<Identity, "secretKey">,
  bundle: PreKeyBundle,
): X3dhResult {
  const identityKey = fromB64(bundle.identityKeyB64);
  const { signingKey, spk } = verifySignedPreKey(bundle);
  return withSecrets((keep) => {
    const ephemeral = nacl.box.keyPair();
    keep(ephemeral.secretKey);
    // The receiver gets the same values with the halves swapped: its DH1 takes the signed prekey's
    // secret and the sender's identity key. DH1 and DH2 each bring in one side's identity, DH3
    // neither.
    const secrets = [
      keep(dh("DH1", identity.secretKey, spk)),
      keep(dh("DH2", ephemeral.secretKey, identityKey)),
      keep(dh("DH3", ephemeral.secretKey, spk)),
    ];
    // Without a one-time prekey there are three curve secrets. The receiver must then be given
    // null as opkSecret, or it hashes one secret more.
    if (bundle.oneTimePreKey) {
      const opk = fromB64(bundle.oneTimePreKey.publicKeyB64);
      secrets.push(keep(dh("DH4", ephemeral.secretKey, opk)));
    }
    const myEphemeralPublicKeyB64 = toB64(ephemeral.publicKey);
    if (!bundle.pqSignedPreKey) {
      return { rootKey: rootKeyOf(keep, secrets, INFO), myEphemeralPublicKeyB64, version: 1 };
    }
    // A post-quantum prekey that fails its check ends the agreement; there is no fall back to
    // version 1.
    const pqKey = verifyPqPreKey(bundle.pqSignedPreKey, signingKey);
    const { cipherText, sharedSecret } = ml_kem768.encapsulate(pqKey);
    // Kept before its length is checked, so that it is wiped even if that check throws.
    secrets.push(keep(sharedSecret));
    if (sharedSecret.length !== KEY_BYTES) {
      throw new Error("PQXDH: unexpected ML-KEM shared-secret length");
    }
    needNonZero(sharedSecret, "PQXDH encapsulate");
    return {
      rootKey: rootKeyOf(keep, secrets, INFO_PQ),
      myEphemeralPublicKeyB64,
      version: 2,
      pqCiphertextB64: toB64(cipherText),
    };
  });
}

function verifySignedPreKey({ signedPreKey, signingPublicKeyB64 }: PreKeyBundle) {
  const spk = fromB64(signedPreKey.publicKeyB64);
  const signature = fromB64(signedPreKey.signatureB64);
  if (!signingPublicKeyB64) {
    throw new Error("X3DH: Missing recipient signing public key — cannot verify SPK");
  }
  const signingKey = fromB64(signingPublicKeyB64);
  if (signingKey.length !== KEY_BYTES) {
    throw new Error("X3DH: Invalid recipient signing public key length");
  }
  if (signature.length !== SIGNATURE_BYTES) throw new Error("X3DH: Invalid SPK signature length");
  if (!verifyDetached(spk, signature, signingKey)) {
    throw new Error("X3DH: Invalid SPK signature — possible key compromise or MITM");
  }
  return { signingKey, spk };
}

function verifyPqPreKey(preKey: SignedPublicPreKey, signingKey: Uint8Array): Uint8Array {
  const publicKey = fromB64(preKey.publicKeyB64);
  const signature = fromB64(preKey.signatureB64);
  if (publicKey.length !== MLKEM_PUB) {
    throw new Error("PQXDH: Invalid ML-KEM-768 public key length");
  }
  if (signature.length !== SIGNATURE_BYTES) {
    throw new Error("PQXDH: Invalid PQ prekey signature length");
  }
  if (!verifyDetached(publicKey, signature, signingKey)) {
    throw new Error("PQXDH: Invalid PQ prekey signature — possible key compromise or MITM");
  }
  return publicKey;
}

interface PqReceiverInput {
  cipherText: Uint8Array;
  pqSpkSecret: KeyRef;
}

/** Gives the root key that the sender has; the caller wipes it and releases its vault keys. */
export function performX3DHReceiver(
  identity: Pick<Identity, "secretKey">,
  spkSecret: KeyRef,
  opkSecret: KeyRef | null,
  senderIdentityKey: Uint8Array,
  senderEphemeralKey: Uint8Array,
  pq?: PqReceiverInput | null,
): Uint8Array {
  return withSecrets((keep) => {
    const secrets = [
      keep(dh("DH1", spkSecret, senderIdentityKey)),
      keep(dh("DH2", identity.secretKey, senderEphemeralKey)),
      keep(dh("DH3", spkSecret, senderEphemeralKey)),
    ];
    if (opkSecret) secrets.push(keep(dh("DH4", opkSecret, senderEphemeralKey)));
    if (!pq) return rootKeyOf(keep, secrets, INFO);
    // Goes last, after DH4 if there is one, as in performX3DH.
    secrets.push(keep(decapsulate(pq)));
    return rootKeyOf(keep, secrets, INFO_PQ);
  });
}

function decapsulate({ cipherText, pqSpkSecret }: PqReceiverInput): Uint8Array {
  if (cipherText.length !== MLKEM_CT) {
    throw new Error("PQXDH: Invalid ML-KEM-768 ciphertext length");
  }
  // A vault key is judged by its type, raw bytes by their length.
  const fits = isVaultKey(pqSpkSecret)
    ? pqSpkSecret.type === "mlkem768"
    : pqSpkSecret.length === MLKEM_SEC;
  if (!fits) throw new Error("PQXDH: Invalid ML-KEM-768 secret key length");
  const sharedSecret = decapsulateWith(cipherText, pqSpkSecret);
  // An all-zero secret throws before it is kept, which leaves nothing to wipe. A ciphertext
  // altered at its right length normally raises no error: ML-KEM answers with an unrelated secret,
  // and the root keys differ.
  needNonZero(sharedSecret, "PQXDH decapsulate");
  return sharedSecret;
}

/** "v2" when this device has a post-quantum prekey and the message was made for one. */
export const shouldUsePqReceiver = (hasPqPreKey: boolean, hasPqCiphertext: boolean): "v1" | "v2" =>
  hasPqPreKey && hasPqCiphertext ? "v2" : "v1";
