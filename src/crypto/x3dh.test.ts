/*
 * Plays both sides of the key agreement and checks that they end with the same root key, for each
 * mix of one-time and post-quantum prekeys. Bob's prekeys are raw pairs made here, so the receiver
 * can be run once with raw secrets and once with the same secrets held by the vault. The second
 * part spoils one piece of the bundle at a time and expects the sender to refuse it.
 */
import { beforeAll, describe, expect, it } from "vitest";
import { fromB64, toB64, toHex } from "@/utils/encoding";
import { createIdentity, type Identity } from "./identity";
import { ml_kem768, nacl } from "./primitives";
import { vault } from "./vault";
import {
  type PreKeyBundle,
  performX3DH,
  performX3DHReceiver,
  type SignedPublicPreKey,
  shouldUsePqReceiver,
} from "./x3dh";

let alice: Identity;
let bob: Identity;
beforeAll(async () => {
  await vault.unlock("self");
  alice = createIdentity("self");
  bob = createIdentity("self");
});

const spk = nacl.box.keyPair();
const opk = nacl.box.keyPair();
const pqSpk = ml_kem768.keygen();

/**
 * The default signer is looked up at each call. Bob is set in beforeAll, so this must not be
 * called while the tests are still being declared.
 */
const signed = (publicKey: Uint8Array, by = bob): SignedPublicPreKey => ({
  keyId: 1,
  publicKeyB64: toB64(publicKey),
  signatureB64: toB64(vault.sign(by.signingSecretKey, publicKey)),
});

/**
 * Parts given here replace those of a good bundle, so a test names just what it changes.
 */
const bundleOfBob = (parts: Partial<PreKeyBundle> = {}): PreKeyBundle => ({
  identityKeyB64: bob.publicKeyB64,
  signingPublicKeyB64: bob.signingPublicKeyB64,
  signedPreKey: signed(spk.publicKey),
  ...parts,
});

describe.each([
  { withOpk: false, withPq: false },
  { withOpk: true, withPq: false },
  { withOpk: false, withPq: true },
  { withOpk: true, withPq: true },
])("one-time prekey $withOpk, post-quantum prekey $withPq", ({ withOpk, withPq }) => {
  it("gives both sides the same root key, with raw secrets and with vault keys", () => {
    const sent = performX3DH(
      alice,
      bundleOfBob({
        ...(withOpk && { oneTimePreKey: { keyId: 5, publicKeyB64: toB64(opk.publicKey) } }),
        ...(withPq && { pqSignedPreKey: signed(pqSpk.publicKey) }),
      }),
    );
    // The version follows from the bundle: 2 with a post-quantum prekey in it, otherwise 1.
    expect(sent.version).toBe(withPq ? 2 : 1);
    // Import wipes the array it is given. Without the copy, the raw secrets in the first entry of
    // refs, which are the same arrays, would be zero too, and so would those of the later runs.
    const held = (secret: Uint8Array, type: "x25519prekey" | "mlkem768") =>
      vault.import("self", type, secret.slice()).key;
    const refs = [
      { spk: spk.secretKey, opk: opk.secretKey, pqSpk: pqSpk.secretKey },
      {
        spk: held(spk.secretKey, "x25519prekey"),
        opk: held(opk.secretKey, "x25519prekey"),
        pqSpk: held(pqSpk.secretKey, "mlkem768"),
      },
    ];
    for (const ref of refs) {
      // The receiver has to use the same parts as the sender: a one-time prekey just when the
      // bundle had one, and the post-quantum secret just when a ciphertext was sent.
      const rootKey = performX3DHReceiver(
        bob,
        ref.spk,
        withOpk ? ref.opk : null,
        alice.publicKey,
        fromB64(sent.myEphemeralPublicKeyB64),
        sent.pqCiphertextB64
          ? { cipherText: fromB64(sent.pqCiphertextB64), pqSpkSecret: ref.pqSpk }
          : null,
      );
      expect(toHex(rootKey)).toBe(toHex(sent.rootKey));
    }
  });
});

describe("a bundle is refused", () => {
  // With this point as public key, the Diffie-Hellman result is all zeros whatever the secret is.
  const zeroPoint = toB64(new Uint8Array(32));
  // The parts are functions because this table is built before beforeAll has made the identities.
  // In the last case Bob himself signs the zero point, so the signature holds and the refusal has
  // to come from the shared secret.
  it.each<[string, () => Partial<PreKeyBundle>, string]>([
    ["without a signing key", () => ({ signingPublicKeyB64: "" }), "Missing recipient signing"],
    [
      "signed by another",
      () => ({ signedPreKey: signed(spk.publicKey, alice) }),
      "X3DH: Invalid SPK signature — possible key compromise or MITM",
    ],
    [
      "with a post-quantum prekey signed by another",
      () => ({ pqSignedPreKey: signed(pqSpk.publicKey, alice) }),
      "PQXDH: Invalid PQ prekey signature",
    ],
    [
      "with a low-order one-time prekey",
      () => ({ oneTimePreKey: { keyId: 1, publicKeyB64: zeroPoint } }),
      "X3DH: all-zero DH4 shared secret — low-order point attack",
    ],
    [
      "with a low-order signed prekey",
      () => ({ signedPreKey: signed(new Uint8Array(32)) }),
      "X3DH: all-zero DH1 shared secret — low-order point attack",
    ],
  ])("%s", (_, parts, message) => {
    // A string given to toThrow has to occur somewhere in the message, so the beginning of one is
    // enough.
    expect(() => performX3DH(alice, bundleOfBob(parts()))).toThrow(message);
  });
});

it("answers with the post-quantum part only when both sides have it", () => {
  expect(shouldUsePqReceiver(true, true)).toBe("v2");
  expect(shouldUsePqReceiver(true, false)).toBe("v1");
  expect(shouldUsePqReceiver(false, true)).toBe("v1");
});
