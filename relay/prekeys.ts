/*
 * Keeps a set of public prekeys for each identity and gives them out in bundles. Publishing checks
 * the owner's signed request, validates every key and then replaces the whole set. Each bundle
 * takes one one-time key out of the set and records it as spent, and `store` consults that record,
 * so a set sent again can't bring back a key that somebody already has.
 */
import { fromB64, toB64 } from "@/utils/encoding";
import type { Route } from "./http";
import type { Identities } from "./identities";
import { bytesOf, type Fields, fieldsOf, numberOf, Refusal, recordsOf, textOf } from "./input";
import { checkSignature, checkSignedRequest } from "./signatures";

const CURVE_KEY_BYTES = 32;
const ML_KEM_KEY_BYTES = 1184;
const MAX_ONE_TIME_PREKEYS = 500;

interface PreKey {
  keyId: number;
  publicKeyB64: string;
}
interface SignedPreKey extends PreKey {
  signatureB64: string;
}
interface PreKeySet {
  signedPreKey: SignedPreKey;
  pqSignedPreKey?: SignedPreKey;
  oneTimePreKeys: PreKey[];
}

export interface PreKeyBundle {
  identityKeyB64: string;
  signingPublicKeyB64: string;
  signedPreKey: SignedPreKey;
  oneTimePreKey?: PreKey;
  pqSignedPreKey?: SignedPreKey;
}

/** The prekeys with which others open sessions while an identity is away. */
export class PreKeys {
  private readonly sets = new Map<string, PreKeySet>();
  /** One-time keys given away. They stay so when a set whose answer got lost is sent again. */
  private readonly spent = new Map<string, Set<string>>();
  /**
   * Both are restored together, so the sets and the record of spent keys stay in step.
   */
  readonly stored = [this.sets, this.spent];

  constructor(
    private readonly identities: Identities,
    private readonly now: () => number,
    private readonly onPublished: (orvelId: string) => void,
  ) {}

  /** How many one-time prekeys are left. */
  count(orvelId: string): number {
    return this.sets.get(orvelId)?.oneTimePreKeys.length ?? 0;
  }

  /**
   * Expects the caller to have checked the request's signature, as the route does. Everything that
   * can be refused is read before the set is replaced, so a refusal leaves the previous set in
   * place.
   */
  store(orvelId: string, fields: Fields): void {
    const signingKey = fromB64(this.identities.require(orvelId).signingPublicKey);
    const spent = this.spent.get(orvelId);
    const oneTime = recordsOf(fields, "oneTimePreKeys", MAX_ONE_TIME_PREKEYS).map(preKeyOf);
    // Key ids 1, 2, 2 make a set of size 2 for 3 keys, which is refused.
    if (new Set(oneTime.map(({ keyId }) => keyId)).size < oneTime.length) {
      throw new Refusal("repeated_prekey_id");
    }
    // One-time keys already spent are left out silently, compared by public key and not by id.
    const set: PreKeySet = {
      signedPreKey: signedPreKeyOf(fields.signedPreKey, signingKey, CURVE_KEY_BYTES),
      oneTimePreKeys: oneTime.filter(({ publicKeyB64 }) => !spent?.has(publicKeyB64)),
    };
    if (fields.pqSignedPreKey !== undefined) {
      set.pqSignedPreKey = signedPreKeyOf(fields.pqSignedPreKey, signingKey, ML_KEM_KEY_BYTES);
    }
    this.sets.set(orvelId, set);
    // Called after the set is stored, so a listener that asks for `count` gets the new number.
    this.onPublished(orvelId);
  }

  /** Gives one one-time prekey away, as long as there are any. */
  takeBundle(orvelId: string): PreKeyBundle {
    const set = this.sets.get(orvelId);
    if (!set) throw new Refusal("not_found", 404);
    // Looked up before a key is taken, so a failure here uses none up.
    const { publicKey, signingPublicKey } = this.identities.told(orvelId);
    const { signedPreKey, pqSignedPreKey } = set;
    // Takes the oldest in the list. Once none are left this is undefined, and the bundle goes out
    // with the signed prekeys alone.
    const oneTimePreKey = set.oneTimePreKeys.shift();
    if (oneTimePreKey) {
      const spent = this.spent.get(orvelId) ?? new Set();
      this.spent.set(orvelId, spent.add(oneTimePreKey.publicKeyB64));
    }
    return {
      identityKeyB64: publicKey,
      signingPublicKeyB64: signingPublicKey,
      signedPreKey,
      ...(oneTimePreKey && { oneTimePreKey }),
      ...(pqSignedPreKey && { pqSignedPreKey }),
    };
  }

  /**
   * Clears the spent keys too, so nothing of the old record filters a later set under the same id.
   */
  forget(orvelId: string): void {
    this.sets.delete(orvelId);
    this.spent.delete(orvelId);
  }

  readonly routes: Route[] = [
    {
      name: "POST /prekeys",
      handle: ({ body }) => {
        const fields = fieldsOf(body);
        const orvelId = textOf(fields, "orvelId");
        const { signingPublicKey } = this.identities.require(orvelId);
        checkSignedRequest(fields, orvelId, "prekeys", signingPublicKey, this.now());
        this.store(orvelId, fields);
        return { status: 201, body: { ok: true } };
      },
    },
    {
      name: "GET /prekeys/bundle/:id",
      handle: ({ param }) => ({ status: 200, body: { bundle: this.takeBundle(param) } }),
    },
  ];
}

function preKeyOf(fields: Fields): PreKey {
  refuseSecrets(fields);
  return { keyId: keyIdOf(fields), publicKeyB64: publicKeyOf(fields, CURVE_KEY_BYTES) };
}

function signedPreKeyOf(value: unknown, signingKey: Uint8Array, keyBytes: number): SignedPreKey {
  const fields = fieldsOf(value);
  refuseSecrets(fields);
  const publicKeyB64 = publicKeyOf(fields, keyBytes);
  // The signature is over the raw key bytes and must come from the identity's own signing key, so
  // a signed prekey of somebody else is refused.
  checkSignature(fields, "signatureB64", fromB64(publicKeyB64), signingKey);
  return { keyId: keyIdOf(fields), publicKeyB64, signatureB64: textOf(fields, "signatureB64") };
}

/**
 * Decoding and encoding again gives each key one spelling, on which the comparison with spent keys
 * relies.
 */
const publicKeyOf = (fields: Fields, bytes: number): string =>
  toB64(bytesOf(fields, "publicKeyB64", bytes));

function keyIdOf(fields: Fields): number {
  const keyId = numberOf(fields, "keyId");
  // Refuses 0, negatives, fractions such as 1.5, and integers too large to be exact.
  if (!Number.isSafeInteger(keyId) || keyId < 1) throw new Refusal("malformed:keyId");
  return keyId;
}

function refuseSecrets(fields: Fields): void {
  // Looks at the names of the fields, in any case, so `mySecretKey` is refused whatever its value.
  if (Object.keys(fields).some((name) => /secret/i.test(name))) throw new Refusal("secret_sent");
}
