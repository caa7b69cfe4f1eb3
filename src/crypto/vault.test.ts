/*
 * Runs the vault against the real crypto module and checks what its callers rely on: blob sizes
 * and refusals, wiping of imported secrets, agreement with the plain primitives, and the life of a
 * profile. The tests share one vault, so "self" and "slot_2" are unlocked once for all of them,
 * and tests that lock or destroy a profile use a slot of their own. Counts and epochs are
 * therefore compared with a value read just before, not with fixed numbers.
 */
import { beforeAll, describe, expect, it, vi } from "vitest";
import { OrvelSodium } from "@/platform/sodium";
import { toB64, toHex, utf8 } from "@/utils/encoding";
import { ml_kem768, nacl, verifyDetached } from "./primitives";
import { toStored, VaultBlobRejectedError, VaultKeyUnavailableError, vault } from "./vault";

/**
 * Gives a fresh array on each call, with the bytes 1 to 32 by default. Import wipes what it is
 * given, so a test calls this again for the expected value.
 */
const secret = (first = 1) => Uint8Array.from({ length: 32 }, (_, i) => first + i);
const peer = nacl.box.keyPair();

beforeAll(async () => {
  await vault.unlock("self");
  await vault.unlock("slot_2");
});

describe("sealed blobs", () => {
  // The length is 46 bytes of overhead, the slot's name and the secret: for "self" and x25519 that
  // is 46 + 4 + 32 = 82, for mlkem768 46 + 4 + 2400 = 2450.
  it.each([
    ["x25519", 82, 1],
    ["ed25519", 114, 2],
    ["mlkem768", 2450, 3],
    ["secret32", 82, 4],
    ["x25519prekey", 82, 5],
  ] as const)("%s: %d bytes, type %d, opens to the same key", (type, length, code) => {
    const { key, blob } = vault.generate("self", type);
    expect([blob.length, blob[3]]).toEqual([length, code]);
    const again = vault.load("self", blob);
    expect(again).toMatchObject({ type, slot: "self", publicKey: key.publicKey });
    expect(vault.exportSecret(again)).toEqual(vault.exportSecret(key));
  });

  it("one of another slot or altered anywhere is refused", () => {
    const { blob } = vault.import("self", "x25519", secret());
    expect(() => vault.load("slot_2", blob)).toThrow(VaultBlobRejectedError);
    // Each byte counts, the type byte too: there 1 ^ 4 gives 5, the code of x25519prekey, so the
    // type lookup passes and the module itself has to refuse the blob.
    for (let at = 0; at < blob.length; at++) {
      const altered = blob.map((byte, i) => (i === at ? byte ^ 4 : byte));
      expect(() => vault.load("self", altered)).toThrow(VaultBlobRejectedError);
    }
    expect(() => vault.load("self", blob.subarray(0, 40))).toThrow(VaultBlobRejectedError);
  });

  it("an unknown type is refused without asking the module", () => {
    const load = vi.spyOn(OrvelSodium, "vaultLoad");
    // Overwrites just byte 3, the type, with 9, a code that KEY_TYPES doesn't have; fill returns
    // the same blob.
    const blob = vault.generate("self", "x25519").blob.fill(9, 3, 4);
    expect(() => vault.openStored("self", "x25519", toStored(blob))).toThrow(
      VaultBlobRejectedError,
    );
    expect(load).not.toHaveBeenCalled();
    load.mockRestore();
  });
});

describe("keys", () => {
  it("import wipes the secret, also when its length is wrong", () => {
    // The short one is a view of 31 bytes that leaves out the first byte of its own array.
    const [good, short] = [secret(), secret().subarray(1)];
    const { key } = vault.import("self", "x25519", good);
    expect(key.publicKey).toEqual(nacl.scalarMult.base(secret()));
    expect(() => vault.import("self", "x25519", short)).toThrow("vault: import needs 32 bytes");
    // The wrong length throws inside the try block of import, so its finally still clears the
    // array.
    expect([...good, ...short].every((byte) => byte === 0)).toBe(true);
  });

  it("sign, agree, box and decapsulate as their raw secrets would", () => {
    // A prekey on purpose: needType lets it stand in for an x25519 key in scalarMult, box and
    // boxOpen.
    const own = vault.generate("self", "x25519prekey").key;
    const signing = vault.deriveEd25519(vault.generate("self", "x25519").key).key;
    const kem = vault.generate("self", "mlkem768").key;
    const nonce = nacl.randomBytes(24);

    expect(verifyDetached(utf8("m"), vault.sign(signing, utf8("m")), signing.publicKey)).toBe(true);
    // Both sides of a Diffie-Hellman agreement get the same secret, so the peer's raw key can
    // check the result without exporting ours.
    expect(vault.scalarMult(own, peer.publicKey)).toEqual(
      nacl.scalarMult(peer.secretKey, own.publicKey),
    );
    const box = vault.box(own, utf8("hello"), nonce, peer.publicKey);
    expect(nacl.box.open(box, nonce, own.publicKey, peer.secretKey)).toEqual(utf8("hello"));
    expect(vault.boxOpen(own, box, nonce, peer.publicKey)).toEqual(utf8("hello"));
    const spoiled = box.map((byte, i) => (i === 0 ? byte ^ 1 : byte));
    expect(vault.boxOpen(own, spoiled, nonce, peer.publicKey)).toBeNull();
    // 15 bytes are fewer than the 16 of the tag, so boxOpen gives null before it asks the module.
    expect(vault.boxOpen(own, box.subarray(0, 15), nonce, peer.publicKey)).toBeNull();
    const { cipherText, sharedSecret } = ml_kem768.encapsulate(kem.publicKey);
    expect(vault.mlkemDecapsulate(kem, cipherText)).toEqual(sharedSecret);
  });

  it("refuse low-order points and keys of another type", () => {
    const own = vault.generate("self", "x25519").key;
    const prekey = vault.generate("self", "x25519prekey").key;
    expect(() => vault.scalarMult(own, new Uint8Array(32))).toThrow(
      "scalarMult: low-order point (all-zero shared secret)",
    );
    expect(() => vault.sign(own, secret())).toThrow("vault: sign needs a ed25519 key, got x25519");
    // deriveEd25519 compares the type itself and doesn't go through needType, so a prekey is
    // refused here although scalarMult takes it.
    expect(() => vault.deriveEd25519(prekey)).toThrow(
      "vault: deriveEd25519 needs a x25519 key, got x25519prekey",
    );
  });

  it("the signing key comes from the X25519 secret and never changes", () => {
    const { key } = vault.import("self", "x25519", secret());
    // A pinned value: if the derivation changed, the same X25519 secret would give another signing
    // key, and signatures would no longer match the public key that others hold.
    expect(toHex(vault.deriveEd25519(key).key.publicKey)).toBe(
      "79b5562e8fe654f94078b112e8a98ba7901f853ae695bed7e0e3910bad049664",
    );
  });

  it("a copy lives in its own slot and outlives the original", () => {
    const { key } = vault.import("self", "x25519", secret());
    const copy = vault.copy(key, "slot_2");
    vault.release(key);
    // The second release gets ORVEL_ENOKEY from the module, which release lets pass.
    vault.release(key);
    expect(() => vault.exportSecret(key)).toThrow(VaultKeyUnavailableError);
    expect(vault.exportSecret(copy.key)).toEqual(secret());
    expect(vault.load("slot_2", copy.blob).publicKey).toEqual(key.publicKey);
  });
});

describe("stored secrets", () => {
  it("a raw one from earlier becomes sealed; a sealed one stays and knows its type", () => {
    const sealed = vault.openStored("self", "x25519", toB64(secret()));
    // The blob has 82 bytes, and base64 makes 4 characters of every 3 bytes begun: 28 * 4 = 112.
    expect(sealed.stored).toMatch(/^vault1:.{112}$/);
    // Asks for ed25519 but gets x25519, since the type of a sealed text is read from its blob.
    const again = vault.openStored("self", "ed25519", sealed.stored);
    expect(again).toMatchObject({ stored: sealed.stored, key: { type: "x25519" } });
    expect(vault.exportSecret(again.key)).toEqual(secret());
  });
});

describe("profiles", () => {
  it.each(["", "a".repeat(65), "two words", "é", "../x"])("bad slot name %j", (slot) => {
    const message = "vault: bad slot name";
    // The name is checked before any promise exists, so unlock throws at once and doesn't reject.
    expect(() => vault.unlock(slot)).toThrow(message);
    expect(() => vault.generate(slot, "x25519")).toThrow(message);
  });

  it("locked: its keys are gone from memory, its blobs open after the next unlock", async () => {
    await vault.unlock("04H-MASW-9NF6");
    const before = vault.liveKeys();
    const { key, blob } = vault.import("04H-MASW-9NF6", "x25519", secret());
    vault.lock("04H-MASW-9NF6");
    expect(vault.liveKeys()).toBe(before);
    expect(() => vault.scalarMult(key, peer.publicKey)).toThrow(VaultKeyUnavailableError);
    expect(() => vault.load("04H-MASW-9NF6", blob)).toThrow(VaultKeyUnavailableError);
    await vault.unlock("04H-MASW-9NF6");
    expect(vault.exportSecret(vault.load("04H-MASW-9NF6", blob))).toEqual(secret());
  });

  it("destroyed: nothing that was sealed there opens again", async () => {
    // Two unlocks of one slot at the same time must both succeed.
    await Promise.all([vault.unlock("slot_3"), vault.unlock("slot_3")]);
    const { blob } = vault.generate("slot_3", "x25519");
    const epoch = vault.epoch();
    await vault.destroyProfile("slot_3");
    // The epoch goes up by one per destroyed profile, which tells holders of keys that theirs may
    // be invalid.
    expect(vault.epoch()).toBe(epoch + 1);
    await vault.unlock("slot_3");
    // The slot is unlocked again by now, so the refusal comes from the blob and not from a locked
    // profile.
    expect(() => vault.load("slot_3", blob)).toThrow(VaultBlobRejectedError);
  });
});
