/*
 * Runs the making, importing, storing, moving and refusing of identities against the real vault,
 * whose open keys are state that the tests share. Both slots are unlocked once, before the first
 * test, since no key can be opened in a locked one. Most identities made here are never released,
 * so leaks are measured as a difference in open keys and not as a total.
 */
import { beforeAll, describe, expect, it } from "vitest";
import { toB64 } from "@/utils/encoding";
import {
  createIdentity,
  exportIdentitySecrets,
  type Identity,
  identityFromStored,
  importIdentity,
  moveIdentity,
  randomDecoyKeys,
  type StoredIdentity,
} from "./identity";
import { VaultBlobRejectedError, vault } from "./vault";

/**
 * A function and not a constant, because importIdentity wipes the array it is given: a shared one
 * would be all zeros at its second use.
 */
const rawSecret = () => Uint8Array.from({ length: 32 }, (_, i) => i + 1);

/** How many keys `work` leaves open in the vault. */
function keysLeftOpen(work: () => unknown): number {
  const before = vault.liveKeys();
  work();
  return vault.liveKeys() - before;
}

const record = (identity: Identity, changes: Partial<StoredIdentity>): StoredIdentity => ({
  ...identity,
  ...changes,
});

beforeAll(async () => {
  await vault.unlock("self");
  await vault.unlock("slot_2");
});

describe("identity", () => {
  it("one secret of 32 bytes always gives the same user", () => {
    const secret = rawSecret();
    const identity = importIdentity("self", secret, null, 5);
    expect(identity).toMatchObject({
      orvelId: "0YH-QSF0-M429",
      publicKeyB64: "B6N8vBQgk8i3VdwbEOhstCY3StFqqFPtC9/AsrhtHHw=",
      signingPublicKeyB64: "ebVWLo/mVPlAeLES6KmLp5AfhTrmlb7X4OORC60ElmQ=",
      createdAt: 5,
    });
    // The caller's own array is wiped, not a copy of it.
    expect(secret).toEqual(new Uint8Array(32));
  });

  it("comes back from its stored form, and from its exported secrets in another slot", () => {
    const identity = createIdentity();
    const reopened = identityFromStored(identity);
    expect(reopened).toMatchObject({
      orvelId: identity.orvelId,
      secretKeyStored: identity.secretKeyStored,
      signingSecretKeyStored: identity.signingSecretKeyStored,
    });
    // The signing secret is 64 bytes here, seed and then public key, so this import goes through
    // the comparison of the two halves instead of deriving a key.
    const { secretKey, signingSecretKey } = exportIdentitySecrets(reopened);
    const imported = importIdentity("slot_2", secretKey, signingSecretKey, 1);
    expect(imported.signingPublicKey).toEqual(identity.signingPublicKey);
  });

  it("records from before the vault and before signing keys are brought up to date", () => {
    // A raw base64 secret and empty signing fields: the first gets sealed on opening, the second
    // make identityFromStored derive the signing pair.
    const old = record(importIdentity("self", rawSecret(), null, 5), {
      orvelId: "not trusted",
      secretKeyStored: toB64(rawSecret()),
      signingPublicKeyB64: "",
      signingSecretKeyStored: "",
    });
    const opened = identityFromStored(old);
    expect(opened.orvelId).toBe(importIdentity("self", rawSecret(), null, 5).orvelId);
    expect(opened.secretKeyStored).toMatch(/^vault1:/);
    expect(opened.signingSecretKeyStored).toMatch(/^vault1:/);
    // Opened a second time, the sealed forms stay as they are, so a record once persisted again
    // needs no further update.
    expect(identityFromStored(opened)).toMatchObject({
      secretKeyStored: opened.secretKeyStored,
      signingSecretKeyStored: opened.signingSecretKeyStored,
    });
  });

  it("a damaged record is refused and leaves no key open", () => {
    const [identity, other] = [createIdentity(), createIdentity()];
    const foreign = createIdentity("slot_2");
    const signingMismatch =
      "identity corrupted: signingSecretKey does not match signingPublicKeyB64";
    // The first case fails with one key open, the second with two. The third holds 32 raw bytes
    // where a signing secret has 64, and ends as a mismatch. The fourth is sealed for another
    // slot, and there the vault's own error comes through unchanged.
    const cases: [Partial<StoredIdentity>, string | typeof VaultBlobRejectedError][] = [
      [
        { publicKeyB64: other.publicKeyB64 },
        "identity corrupted: secretKey does not match publicKeyB64",
      ],
      [{ signingPublicKeyB64: other.signingPublicKeyB64 }, signingMismatch],
      [{ signingSecretKeyStored: toB64(rawSecret()) }, signingMismatch],
      [{ signingSecretKeyStored: foreign.signingSecretKeyStored }, VaultBlobRejectedError],
    ];
    for (const [changes, failure] of cases) {
      const open = () => identityFromStored(record(identity, changes));
      // The inner expect catches the error, so that keysLeftOpen gets to its second count.
      expect(keysLeftOpen(() => expect(open).toThrow(failure))).toBe(0);
    }
    const halves = exportIdentitySecrets(identity).signingSecretKey;
    // Bytes 0 to 31 stay this identity's seed, 32 to 63 become another's public key.
    halves.set(other.signingPublicKey, 32);
    const mixedImport = () => importIdentity("self", rawSecret(), halves, 1);
    expect(keysLeftOpen(() => expect(mixedImport).toThrow(signingMismatch))).toBe(0);
    // With 32 bytes there are no halves to compare, so the vault itself refuses the length, after
    // the first key was opened.
    const badImport = () => importIdentity("self", rawSecret(), rawSecret(), 1);
    expect(keysLeftOpen(() => expect(badImport).toThrow("vault: import needs 64 bytes"))).toBe(0);
  });

  it("moves into another slot with its keys, and nowhere when it is there", () => {
    const identity = createIdentity();
    expect(moveIdentity(identity, "self")).toBe(identity);
    let moved = identity;
    const more = keysLeftOpen(() => {
      moved = moveIdentity(identity, "slot_2");
    });
    // Two copies opened and two originals released: 2 - 2 = 0.
    expect(more).toBe(0);
    expect(moved).toMatchObject({ orvelId: identity.orvelId, createdAt: identity.createdAt });
    expect(moved.signingSecretKey.slot).toBe("slot_2");
    expect(identityFromStored(moved, "slot_2").orvelId).toBe(identity.orvelId);
  });

  it("decoy keys open as an identity whose signing key is the derived one", () => {
    const decoy = randomDecoyKeys();
    // Without signing fields the pair is derived from the secret key, which must give what
    // randomDecoyKeys made from the same seed.
    const opened = identityFromStored({
      orvelId: decoy.orvelId,
      publicKeyB64: decoy.publicKeyB64,
      secretKeyStored: decoy.secretKeyB64,
      createdAt: 1,
    });
    expect(opened).toMatchObject({
      orvelId: decoy.orvelId,
      signingPublicKeyB64: decoy.signingPublicKeyB64,
    });
  });
});
