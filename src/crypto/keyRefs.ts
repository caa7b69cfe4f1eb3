/*
 * Runs key agreement and ML-KEM decapsulation for callers that needn't know where a secret key
 * lies: the kind of reference decides between the vault and the library.
 */
import { ml_kem768, nacl } from "./primitives";
import { type VaultKey, vault } from "./vault";

/** A secret key: held by the vault, or its raw bytes. */
export type KeyRef = VaultKey | Uint8Array;

export interface KeyRefPair {
  publicKey: Uint8Array;
  secretKey: KeyRef;
}

/**
 * Whatever isn't a Uint8Array counts as a vault key.
 */
export const isVaultKey = (ref: KeyRef): ref is VaultKey => !(ref instanceof Uint8Array);

export const dhWith = (own: KeyRef, theirPublicKey: Uint8Array): Uint8Array =>
  isVaultKey(own) ? vault.scalarMult(own, theirPublicKey) : nacl.scalarMult(own, theirPublicKey);

export const decapsulateWith = (cipherText: Uint8Array, own: KeyRef): Uint8Array =>
  isVaultKey(own)
    ? vault.mlkemDecapsulate(own, cipherText)
    : ml_kem768.decapsulate(cipherText, own);
