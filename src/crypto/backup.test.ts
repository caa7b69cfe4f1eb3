/*
 * Runs backups through sealing and opening with real key derivation: round trips, damaged
 * envelopes, both earlier versions and the rating of passphrases. The last test compares the
 * stepwise helpers with their counterparts that work in one go. The platform is booted once before
 * all of them, and they share one passphrase and one payload.
 */
import { beforeAll, expect, test } from "vitest";
import { bootPlatform } from "@/platform/boot";
import { AT_ONCE_MAX_BYTES } from "@/platform/cipherLimits";
import { fromB64, toB64, utf8 } from "@/utils/encoding";
import {
  BACKUP_PBKDF2_ITERATIONS_V1,
  BACKUP_PBKDF2_ITERATIONS_V2,
  type BackupEnvelope,
  decryptBackup,
  encryptBackup,
  isBackupEnvelope,
  ratePassphrase,
} from "./backup";
import { jsonBytes, longFromB64, longToB64 } from "./backup/longTexts";
import { nacl, pbkdf2Sha256 } from "./primitives";

const PASSPHRASE = "a horse in the rain";
/**
 * The accent and the emoji take several bytes in UTF-8. `v` is the payload's own version, which is
 * not compared with the envelope's: under envelopes of version 1 and 2 it is still 3.
 */
const PAYLOAD = {
  v: 3,
  identity: { orvelId: "è 🐎" },
  contacts: [],
  messages: [{ a: 1 }, { b: 2 }],
};

beforeAll(bootPlatform);

test("opens with its passphrase alone, and looks different each time", async () => {
  const [one, other] = [
    await encryptBackup(PAYLOAD, PASSPHRASE),
    await encryptBackup(PAYLOAD, PASSPHRASE),
  ];
  expect(await decryptBackup(one, PASSPHRASE)).toEqual(PAYLOAD);
  for (const key of ["salt", "nonce", "ciphertext"] as const) expect(one[key]).not.toBe(other[key]);
  const refused = "Incorrect passphrase or corrupted backup";
  await expect(decryptBackup(one, "A horse in the rain")).rejects.toThrow(refused);
  // Each damage has to end in the same error as a wrong passphrase, whether decoding or opening
  // notices it. Cutting 4 characters from the nonce leaves 21 of its 24 bytes.
  const damages = [
    { ciphertext: "" },
    { ciphertext: one.ciphertext.replace(/.$/, "") },
    { ciphertext: `?${one.ciphertext.slice(1)}` },
    { nonce: one.nonce.slice(4) },
    { salt: `?${one.salt.slice(1)}` },
  ];
  for (const damage of damages) {
    await expect(decryptBackup({ ...one, ...damage }, PASSPHRASE)).rejects.toThrow(refused);
  }
  await expect(encryptBackup(PAYLOAD, "short")).rejects.toThrow("at least 12 characters");
});

test("a large one that somebody has changed doesn't open either", async () => {
  // This one message already has as many bytes as the limit, so the JSON around it takes the
  // payload past it.
  const payload = { ...PAYLOAD, messages: ["x".repeat(AT_ONCE_MAX_BYTES)] };
  const backup = await encryptBackup(payload, PASSPHRASE);
  expect(await decryptBackup(backup, PASSPHRASE)).toEqual(payload);
  const sealed = fromB64(backup.ciphertext);
  for (const place of [0, sealed.length >> 1]) {
    const changed = sealed.slice();
    changed[place] = (changed[place] ?? 0) ^ 1; // in the tag, and in the text of a message
    const ciphertext = toB64(changed);
    await expect(decryptBackup({ ...backup, ciphertext }, PASSPHRASE)).rejects.toThrow("Incorrect");
  }
});

/**
 * Builds by hand what `encryptBackup` no longer writes: a PBKDF2 key and a single secretbox over
 * the whole JSON.
 */
async function olderBackup(v: 1 | 2, iterations: number, payload: object): Promise<BackupEnvelope> {
  const [salt, nonce] = [nacl.randomBytes(32), nacl.randomBytes(24)];
  const key = await pbkdf2Sha256(utf8(PASSPHRASE), salt, iterations, 32);
  const sealed = nacl.secretbox(utf8(JSON.stringify(payload)), nonce, key);
  return { v, salt: toB64(salt), nonce: toB64(nonce), ciphertext: toB64(sealed) };
}

test("backups of earlier versions open, and only as what they are", async () => {
  const first = await olderBackup(1, BACKUP_PBKDF2_ITERATIONS_V1, PAYLOAD);
  const second = await olderBackup(2, BACKUP_PBKDF2_ITERATIONS_V2, PAYLOAD);
  for (const one of [first, second]) expect(await decryptBackup(one, PASSPHRASE)).toEqual(PAYLOAD);
  // Read as version 2, the key comes from 600,000 iterations instead of 100,000, so it is another
  // key and the box stays shut.
  await expect(decryptBackup({ ...first, v: 2 }, PASSPHRASE)).rejects.toThrow("Incorrect");
  // Here the box does open; it is the check of the payload that refuses `contacts`, as it isn't an
  // array.
  const odd = await olderBackup(1, BACKUP_PBKDF2_ITERATIONS_V1, { ...PAYLOAD, contacts: {} });
  await expect(decryptBackup(odd, PASSPHRASE)).rejects.toThrow("Backup payload schema mismatch");
  // Versions are compared strictly, so the text "3" is not the number 3, though the message prints
  // both alike.
  const text = { ...first, v: "3" } as unknown as BackupEnvelope;
  expect([isBackupEnvelope(first), isBackupEnvelope(text)]).toEqual([true, false]);
  await expect(decryptBackup(text, PASSPHRASE)).rejects.toThrow("Unsupported backup version: 3");
});

// The lengths are 11, 12, 16, 19 and 20, on both sides of each limit. The fourth has three kinds
// of characters but is one short of "strong".
test.each([
  ["Abc1 efghij", "too_short"],
  ["abcdefghijkl", "weak"],
  ["abcdefgh12345678", "fair"],
  ["abcdefghijABCDEFGH1", "fair"],
  ["abcdefghijABCDEFGH12", "strong"],
])("the passphrase %s is %s", (passphrase, rating) => {
  expect(ratePassphrase(passphrase)).toBe(rating);
});

test("what is done in steps gives the same as in one go", async () => {
  // Nothing at all, then an empty array and a skipped `undefined`, then 450 entries, which take
  // steps of 200, 200 and 50.
  const values = [
    {},
    { a: [], b: undefined, c: [1] },
    { a: Array.from({ length: 450 }, String), z: 0 },
  ];
  for (const value of values) expect(await jsonBytes(value)).toEqual(utf8(JSON.stringify(value)));
  // No piece, a single byte, exactly one full piece, and two full pieces with a rest.
  for (const length of [0, 1, 12 * 2 ** 14, 500_001]) {
    const bytes = Uint8Array.from({ length }, (_, i) => (i * 7) % 251);
    const text = await longToB64(bytes);
    expect(text === toB64(bytes)).toBe(true);
    expect(await longFromB64(text)).toEqual(bytes);
  }
});
