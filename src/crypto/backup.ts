/*
 * A passphrase and a random salt give a key, the key and a random nonce seal the payload's JSON,
 * and the envelope carries all but the passphrase as base64. New backups are written in version 3,
 * with Argon2id; versions 1 and 2, with PBKDF2, are only read. The envelope's version alone
 * decides how the key is derived again, so it has to be checked first. Keys and password bytes are
 * overwritten after use, also when something fails.
 */
import { concatBytes, fromUtf8, toB64, tryFromB64, utf8 } from "@/utils/encoding";
import { isRecord, isText } from "@/utils/json";
import { jsonBytes, longAscii, longFromB64, longToB64 } from "./backup/longTexts";
import { openBytes, sealBytes } from "./media/sealedFiles";
import { argon2id, nacl, pbkdf2Sha256 } from "./primitives";

/** Seals what a backup holds under a passphrase, and opens it again, also in its earlier forms. */

export const BACKUP_VERSION = 3;
export const BACKUP_FILE_EXTENSION = "orvelbak";
/**
 * The envelope stores the version but no iterations or memory cost. These numbers are therefore
 * part of the format: with another value, existing backups would fail as if the passphrase were
 * wrong. A new cost needs a new version.
 */
export const BACKUP_PBKDF2_ITERATIONS_V1 = 100_000;
export const BACKUP_PBKDF2_ITERATIONS_V2 = 600_000;
/** KiB. */
export const BACKUP_ARGON2_MEMORY = 65_536;
export const BACKUP_ARGON2_TIME = 3;
export const BACKUP_ARGON2_PARALLELISM = 1;
export const BACKUP_KEY_BYTES = 32;
export const BACKUP_SALT_BYTES = 32;
export const BACKUP_MIN_PASSPHRASE_LEN = 12;

const VERSIONS = [1, 2, 3] as const;
type Version = (typeof VERSIONS)[number];

export interface BackupEnvelope {
  v: Version;
  salt: string;
  nonce: string;
  ciphertext: string;
}

/** What every backup has; the rest is the reader's to judge. */
export interface OpenedBackup extends Record<string, unknown> {
  v: Version;
  identity: unknown;
  contacts: unknown[];
}

/**
 * Strict, so a version written as text doesn't pass.
 */
const isVersion = (value: unknown): value is Version => VERSIONS.some((one) => one === value);

export const isBackupEnvelope = (value: unknown): value is BackupEnvelope =>
  isRecord(value) &&
  isVersion(value.v) &&
  [value.salt, value.nonce, value.ciphertext].every(isText);

async function deriveKeyForVersion(
  version: Version,
  passphrase: string,
  salt: Uint8Array,
): Promise<Uint8Array> {
  const password = utf8(passphrase);
  try {
    // The `await` in each case matters: without it `finally` would zero the password while the
    // derivation may still be reading it.
    switch (version) {
      case 1:
        return await pbkdf2Sha256(password, salt, BACKUP_PBKDF2_ITERATIONS_V1, BACKUP_KEY_BYTES);
      case 2:
        return await pbkdf2Sha256(password, salt, BACKUP_PBKDF2_ITERATIONS_V2, BACKUP_KEY_BYTES);
      case 3:
        return await argon2id(password, salt, {
          t: BACKUP_ARGON2_TIME,
          m: BACKUP_ARGON2_MEMORY,
          p: BACKUP_ARGON2_PARALLELISM,
          dkLen: BACKUP_KEY_BYTES,
        });
    }
  } finally {
    password.fill(0);
  }
}

export async function encryptBackup(payload: object, passphrase: string): Promise<BackupEnvelope> {
  if (passphrase.length < BACKUP_MIN_PASSPHRASE_LEN) {
    throw new Error(`Passphrase must be at least ${BACKUP_MIN_PASSPHRASE_LEN} characters`);
  }
  // New for each backup, so the same payload and passphrase never give the same key and nonce
  // again in practice.
  const salt = nacl.randomBytes(BACKUP_SALT_BYTES);
  const nonce = nacl.randomBytes(nacl.secretbox.nonceLength);
  const key = await deriveKeyForVersion(BACKUP_VERSION, passphrase, salt);
  try {
    const sealed = await sealBytes(await jsonBytes(payload), { key, nonce });
    return {
      v: BACKUP_VERSION,
      salt: toB64(salt),
      nonce: toB64(nonce),
      ciphertext: await longToB64(sealed),
    };
  } finally {
    key.fill(0);
  }
}

/** The whole content of a backup's file. */
export async function envelopeBytes({ ciphertext, ...head }: BackupEnvelope): Promise<Uint8Array> {
  // `ciphertext` goes last and empty, and cutting the final two characters leaves
  // `{"v":3,…,"ciphertext":"`. The long text can then follow in steps, without passing through
  // `JSON.stringify`. That works because base64 has no character that JSON would escape.
  const start = JSON.stringify({ ...head, ciphertext: "" }).slice(0, -'"}'.length);
  return concatBytes(utf8(start), await longAscii(ciphertext), utf8('"}'));
}

export async function decryptBackup(
  envelope: BackupEnvelope,
  passphrase: string,
): Promise<OpenedBackup> {
  if (!isVersion(envelope.v)) throw new Error(`Unsupported backup version: ${envelope.v}`);
  const salt = tryFromB64(envelope.salt);
  const nonce = tryFromB64(envelope.nonce, nacl.secretbox.nonceLength);
  // Broken base64 becomes null, to end in the same error as a wrong passphrase. This is settled
  // before the slow derivation of the key.
  const sealed = await longFromB64(envelope.ciphertext).catch(() => null);
  if (!salt || !nonce || !sealed) throw new WrongPassphraseError();
  const key = await deriveKeyForVersion(envelope.v, passphrase, salt);
  try {
    const opened = await openBytes(sealed, { key, nonce });
    if (!opened) throw new WrongPassphraseError();
    const payload: unknown = JSON.parse(fromUtf8(opened));
    // Only the outline is checked: a known version, some identity and a list of contacts. What the
    // entries look like is still unknown to the caller.
    const isPayload =
      isRecord(payload) &&
      isVersion(payload.v) &&
      Boolean(payload.identity) &&
      Array.isArray(payload.contacts);
    if (!isPayload) throw new Error("Backup payload schema mismatch");
    return payload as OpenedBackup;
  } finally {
    key.fill(0);
  }
}

/**
 * A wrong key and altered bytes fail the same authentication and can't be told apart, hence one
 * message for both.
 */
export class WrongPassphraseError extends Error {
  constructor() {
    super("Incorrect passphrase or corrupted backup");
  }
}

type PassphraseRating = "too_short" | "weak" | "fair" | "strong";

/**
 * The last class takes in spaces and also letters outside ASCII, such as "è".
 */
const CHARACTER_CLASSES = [/[a-z]/, /[A-Z]/, /[0-9]/, /[^a-zA-Z0-9]/];

export function ratePassphrase(passphrase: string): PassphraseRating {
  const { length } = passphrase;
  if (length < BACKUP_MIN_PASSPHRASE_LEN) return "too_short";
  const classes = CHARACTER_CLASSES.filter((one) => one.test(passphrase)).length;
  // Length alone isn't enough: 30 small letters are one class and stay "weak". "a horse in the
  // rain" has 19 characters and two classes, so it is "fair".
  if (length >= 20 && classes >= 3) return "strong";
  return length >= 16 && classes >= 2 ? "fair" : "weak";
}
