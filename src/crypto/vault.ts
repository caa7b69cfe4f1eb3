import { OrvelSodium } from "@/platform/sodium";
import { ORVEL_EFAIL, ORVEL_ENOKEY, ORVEL_EVERIFY } from "@/platform/sodium/types";
import { fromB64, toB64 } from "@/utils/encoding";
import { VAULT_PREFIX } from "./primitives";
import {
  check,
  KEY_TYPES,
  needSlot,
  needType,
  newBlob,
  slotBytes,
  VaultBlobRejectedError,
  type VaultKey,
  type VaultKeyType,
} from "./vaultKeys";
import { vaultRatchet } from "./vaultRatchet";

export {
  VaultBlobRejectedError,
  type VaultKey,
  type VaultKeyType,
  VaultKeyUnavailableError,
} from "./vaultKeys";

/**
 * Long-term secrets live in the phone's crypto module, grouped into profiles named by slot. The
 * app holds records that name them, and sealed blobs that open again only in their own profile.
 */

/** A sealed blob as text. A text without the prefix is the base64 of a raw secret, from earlier. */
export type StoredSecret = string;

const HANDLE_LEN = 4;
const SHARED_LEN = 32;
const SIGNATURE_LEN = 64;
const TAG_LEN = 16;
const BLOB_TYPE_AT = 3;

export const isVaultStored = (stored: string): boolean => stored.startsWith(VAULT_PREFIX);
export const toStored = (blob: Uint8Array): StoredSecret => VAULT_PREFIX + toB64(blob);

interface NewKey {
  key: VaultKey;
  blob: Uint8Array;
}

export interface StoredKey {
  key: VaultKey;
  stored: StoredSecret;
}

/** Lets holders of keys see that theirs may have become invalid. */
let epoch = 0;

function makeKey(
  slot: string,
  type: VaultKeyType,
  label: string,
  call: (handle: Uint8Array, blob: Uint8Array, publicKey: Uint8Array) => number,
): NewKey {
  const { secretLength, publicLength } = KEY_TYPES[type];
  const handle = new Uint8Array(HANDLE_LEN);
  const blob = newBlob(slot, secretLength);
  const publicKey = new Uint8Array(publicLength);
  check(call(handle, blob, publicKey), label);
  return { key: { handle, slot, type, publicKey }, blob };
}

function typeOfBlob(blob: Uint8Array): VaultKeyType {
  const names = Object.keys(KEY_TYPES) as VaultKeyType[];
  const type = names.find((name) => KEY_TYPES[name].code === blob[BLOB_TYPE_AT]);
  if (!type) throw new VaultBlobRejectedError();
  return type;
}

const keys = {
  epoch: (): number => epoch,

  /** Wait for it before opening or making keys of the slot. */
  unlock(slot: string): Promise<unknown> {
    needSlot(slot);
    return OrvelSodium.vaultUnlock(slot);
  },
  /** Nothing that was sealed for the slot opens again. */
  destroyProfile(slot: string): Promise<unknown> {
    needSlot(slot);
    epoch += 1;
    return OrvelSodium.vaultDestroyProfile(slot);
  },
  lock(slot: string): void {
    epoch += 1;
    check(OrvelSodium.vaultLock(slot), "lock");
  },
  lockAll(): void {
    epoch += 1;
    check(OrvelSodium.vaultLockAll(), "lockAll");
  },

  generate(slot: string, type: VaultKeyType): NewKey {
    const name = slotBytes(slot);
    return makeKey(slot, type, "generate", (handle, blob, publicKey) =>
      OrvelSodium.vaultGenerate(handle, blob, publicKey, name, KEY_TYPES[type].code),
    );
  },
  /** Wipes the secret that it is given, whatever happens. */
  import(slot: string, type: VaultKeyType, secret: Uint8Array): NewKey {
    try {
      const name = slotBytes(slot);
      const { code, secretLength } = KEY_TYPES[type];
      if (secret.length !== secretLength) {
        throw new Error(`vault: import needs ${secretLength} bytes`);
      }
      return makeKey(slot, type, "import", (handle, blob, publicKey) =>
        OrvelSodium.vaultImport(handle, blob, publicKey, name, code, secret),
      );
    } finally {
      secret.fill(0);
    }
  },
  load(slot: string, blob: Uint8Array): VaultKey {
    const name = slotBytes(slot);
    const type = typeOfBlob(blob);
    const handle = new Uint8Array(HANDLE_LEN);
    const publicKey = new Uint8Array(KEY_TYPES[type].publicLength);
    const code = OrvelSodium.vaultLoad(handle, publicKey, name, blob);
    if (code === ORVEL_EVERIFY) throw new VaultBlobRejectedError();
    check(code, "load");
    return { handle, slot, type, publicKey };
  },
  /** The signing key that belongs to an identity's X25519 key: always the same one. */
  deriveEd25519(source: VaultKey): NewKey {
    if (source.type !== "x25519") {
      throw new Error(`vault: deriveEd25519 needs a x25519 key, got ${source.type}`);
    }
    needSlot(source.slot);
    return makeKey(source.slot, "ed25519", "deriveEd25519", (handle, blob, publicKey) =>
      OrvelSodium.vaultDeriveEd25519(handle, blob, publicKey, source.handle),
    );
  },
  copy(source: VaultKey, targetSlot: string): NewKey {
    const name = slotBytes(targetSlot);
    return makeKey(targetSlot, source.type, "copy", (handle, blob, publicKey) => {
      publicKey.set(source.publicKey);
      return OrvelSodium.vaultCopy(handle, blob, source.handle, name);
    });
  },
  /** Of a key that is gone already: no failure. */
  release(key: VaultKey): void {
    const code = OrvelSodium.vaultRelease(key.handle);
    if (code !== ORVEL_ENOKEY) check(code, "release");
  },

  sign(key: VaultKey, message: Uint8Array): Uint8Array {
    needType(key, "ed25519", "sign");
    const signature = new Uint8Array(SIGNATURE_LEN);
    check(OrvelSodium.vaultSign(key.handle, signature, message), "sign");
    return signature;
  },
  scalarMult(key: VaultKey, theirPublic: Uint8Array): Uint8Array {
    needType(key, "x25519", "scalarMult");
    const shared = new Uint8Array(SHARED_LEN);
    const code = OrvelSodium.vaultScalarmult(key.handle, shared, theirPublic);
    if (code === ORVEL_EFAIL) {
      throw new Error("scalarMult: low-order point (all-zero shared secret)");
    }
    check(code, "scalarMult");
    return shared;
  },
  box(key: VaultKey, message: Uint8Array, nonce: Uint8Array, theirPublic: Uint8Array): Uint8Array {
    needType(key, "x25519", "box");
    const out = new Uint8Array(message.length + TAG_LEN);
    check(OrvelSodium.vaultBox(key.handle, out, message, nonce, theirPublic), "box");
    return out;
  },
  /** Null when the box does not authenticate. */
  boxOpen(
    key: VaultKey,
    ciphertext: Uint8Array,
    nonce: Uint8Array,
    theirPublic: Uint8Array,
  ): Uint8Array | null {
    needType(key, "x25519", "boxOpen");
    if (ciphertext.length < TAG_LEN) return null;
    const out = new Uint8Array(ciphertext.length - TAG_LEN);
    const code = OrvelSodium.vaultBoxOpen(key.handle, out, ciphertext, nonce, theirPublic);
    if (code === ORVEL_EVERIFY) return null;
    check(code, "boxOpen");
    return out;
  },
  mlkemDecapsulate(key: VaultKey, ciphertext: Uint8Array): Uint8Array {
    needType(key, "mlkem768", "mlkemDecapsulate");
    const shared = new Uint8Array(SHARED_LEN);
    const code = OrvelSodium.vaultMlkem768Dec(key.handle, shared, ciphertext);
    check(code, "mlkemDecapsulate");
    return shared;
  },
  /** The raw secret, for backups and linked devices only. */
  exportSecret(key: VaultKey): Uint8Array {
    const { code, secretLength } = KEY_TYPES[key.type];
    const secret = new Uint8Array(secretLength);
    check(OrvelSodium.vaultExport(key.handle, code, secret), "export");
    return secret;
  },

  /**
   * A raw secret from earlier becomes a sealed one: write the returned text back when it differs
   * from the one given. `type` counts for raw secrets only.
   */
  openStored(slot: string, type: VaultKeyType, stored: StoredSecret): StoredKey {
    if (isVaultStored(stored)) {
      return { key: keys.load(slot, fromB64(stored.slice(VAULT_PREFIX.length))), stored };
    }
    const { key, blob } = keys.import(slot, type, fromB64(stored));
    return { key, stored: toStored(blob) };
  },
  generateStored(slot: string, type: VaultKeyType): StoredKey {
    const { key, blob } = keys.generate(slot, type);
    return { key, stored: toStored(blob) };
  },
  liveKeys: (): number => OrvelSodium.vaultLiveKeys(),
};

export const vault = { ...keys, ...vaultRatchet };
