/*
 * Sends messages between two real identities, as boxes and as sealed envelopes, and checks what
 * opens, what is refused with null and what throws. The identities are made once, after the vault
 * is unlocked. The sessions are rebuilt before each test, because encrypting advances the session
 * it is given and one test removes its opening.
 */
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { toB64 } from "@/utils/encoding";
import {
  type BoxEnvelope,
  boxInner,
  encryptMessage,
  encryptMessageV2,
  type FirstContact,
  openEnvelope,
  openEnvelopeV2,
  parseRatchetHeader,
  stripAndPad,
  tryDecryptMessage,
} from "./envelope";
import { createIdentity, type Identity } from "./identity";
import { nacl } from "./primitives";
import { initRatchet, type RatchetSession } from "./ratchet";
import { openEnvelope as openSealed, sealEnvelope } from "./sealedSender";
import { VaultKeyUnavailableError, vault } from "./vault";

const NOW = 1_700_000_000_000;
const DAY_MS = 86_400_000;

let alice: Identity;
let bob: Identity;
let aliceSession: RatchetSession;
let bobSession: RatchetSession;
let firstContact: FirstContact;

beforeAll(async () => {
  await vault.unlock("self");
  alice = createIdentity("self");
  bob = createIdentity("self");
});

beforeEach(() => {
  const rootKey = nacl.randomBytes(32);
  const spk = nacl.box.keyPair();
  // Both sides get the same root key directly, Alice with the public half of the key pair and Bob
  // with the whole. The opening set on the next line is therefore only carried and compared; no
  // session is derived from it.
  aliceSession = initRatchet("self", rootKey, spk.publicKey, true);
  aliceSession.x3dhInit = { aliceEKB64: toB64(spk.publicKey), spkId: 3, opkId: null };
  bobSession = initRatchet("self", rootKey, alice.publicKey, false, spk);
  firstContact = {
    block: { ik: alice.publicKeyB64, relay: null, root: toB64(rootKey) },
    senderSigningPublicKey: alice.signingPublicKey,
  };
});

const knowsAlice = (id: string) => (id === alice.orvelId ? alice.signingPublicKey : null);
const knowsNobody = () => null;
const toBob = (text: string, session: RatchetSession) =>
  encryptMessage(text, alice.orvelId, bob.publicKey, alice.secretKey, session);
const sealedToBob = (text: string, ts = NOW, contact?: FirstContact) =>
  encryptMessageV2(
    text,
    alice.orvelId,
    bob.publicKey,
    alice.signingSecretKey,
    aliceSession,
    ts,
    contact,
  ).wire;

describe("a box", () => {
  it("carries the opening of its session until the peer has answered", () => {
    // This message is never given to Bob. The second must still carry the opening, and his session
    // must step over the gap.
    const lost = toBob("lost", aliceSession);
    const { envelope, newState } = toBob("hello", lost.newState);
    const inner = openEnvelope(envelope, alice.publicKey, bob.secretKey);
    expect(inner).toMatchObject({ v: 2, from: alice.orvelId, x3dh: { spkId: 3, opkId: null } });

    const read = tryDecryptMessage(envelope, alice.publicKey, bob.secretKey, bobSession);
    expect(read).toMatchObject({ from: alice.orvelId, body: "hello" });
    // Decrypting works on a clone, so the session passed in keeps its count even after a success.
    // The caller has to adopt newState to move on.
    expect(bobSession.info.Nr).toBe(0);
    if (!read) return;

    const answer = encryptMessage("hi", bob.orvelId, alice.publicKey, bob.secretKey, read.newState);
    const answered = tryDecryptMessage(answer.envelope, bob.publicKey, alice.secretKey, newState);
    expect(answered?.body).toBe("hi");
    // Reading Bob's answer drops the opening from Alice's new state, so her later messages go
    // without it.
    expect(answered?.newState.x3dhInit).toBeUndefined();
  });

  it("opens only with its sender's key and a message or a device sync inside", () => {
    // The cast lets malformed records into a genuine box, so that a refusal comes from the parsing
    // and not from the decryption.
    const box = (inner: object) => boxInner(inner as never, bob.publicKey, alice.secretKey);
    const open = (envelope: BoxEnvelope) => openEnvelope(envelope, alice.publicKey, bob.secretKey);
    const { from, ratchet } = open(toBob("x", aliceSession).envelope) ?? {};
    const deviceSync = { type: "spk", spkId: 1, spkSecretB64: "AA==" };

    expect(open(box({ v: 2, from, selfCopy: true, deviceSync }))).toMatchObject({ deviceSync });
    // In turn: another version, a sender that isn't text, no content, a device sync without the
    // selfCopy accepted above, a counter as text, and an incomplete opening.
    for (const refused of [
      { v: 1, from, ratchet },
      { v: 2, from: 7, ratchet },
      { v: 2, from },
      { v: 2, from, deviceSync },
      { v: 2, from, ratchet: { ...ratchet, n: "1" } },
      { v: 2, from, ratchet, x3dh: { spkId: 1 } },
    ]) {
      expect(open(box(refused))).toBeNull();
    }
    const { envelope } = toBob("x", aliceSession);
    // A wrong sender key, a nonce of three bytes and a broken ciphertext give null instead of an
    // exception.
    expect(openEnvelope(envelope, bob.publicKey, bob.secretKey)).toBeNull();
    expect(open({ ...envelope, nonceB64: "AAAA" })).toBeNull();
    expect(open({ ...envelope, ciphertextB64: "?" })).toBeNull();
  });

  it("is not called bad when the vault is locked", () => {
    const { envelope } = toBob("x", aliceSession);
    const gone = createIdentity("self");
    // A key missing from the vault must throw. Null would mean a bad box, and the caller might
    // discard one that opens later.
    vault.release(gone.secretKey);
    expect(() => openEnvelope(envelope, alice.publicKey, gone.secretKey)).toThrow(
      VaultKeyUnavailableError,
    );
  });
});

describe("a sealed envelope", () => {
  const open = (
    wire: ReturnType<typeof sealedToBob>,
    keys = knowsAlice,
    options?: { allowFirstContact?: boolean },
    now = NOW,
  ) => openEnvelopeV2(wire, bob.secretKey, keys, now, options);

  // Stored mail may arrive late, so opening a message ignores the age that limits a call below.
  it.each([-40, 70])("is read though the time in it is %i days off", (days) => {
    expect(open(sealedToBob("x", NOW + days * DAY_MS))?.from).toBe(alice.orvelId);
  });

  it("introduces a sender that allows it", () => {
    const wire = sealedToBob("x", NOW, firstContact);
    expect(open(wire, knowsNobody)).toBeNull();
    expect(open(wire, knowsNobody, { allowFirstContact: true })).toMatchObject({
      tofuSigningKeyB64: alice.signingPublicKeyB64,
      fc: firstContact.block,
      x3dh: { spkId: 3 },
    });
    // Permission for a first contact doesn't override a key already known: the resolver names
    // Bob's, the signature is Alice's, and the envelope is refused.
    expect(open(wire, () => bob.signingPublicKey, { allowFirstContact: true })).toBeNull();
    expect(open(wire, knowsAlice, { allowFirstContact: true })).not.toHaveProperty(
      "tofuSigningKeyB64",
    );
  });

  it("doesn't introduce one without its opening or its block", () => {
    const withRelay = (relay: unknown) =>
      ({ ...firstContact, block: { ...firstContact.block, relay } }) as FirstContact;
    const options = { allowFirstContact: true };
    expect(open(sealedToBob("x", NOW, withRelay(7)), knowsNobody, options)).toBeNull();
    // Without the opening the envelope still carries its block, but an introduction needs both.
    delete aliceSession.x3dhInit;
    expect(open(sealedToBob("x", NOW, firstContact), knowsNobody, options)).toBeNull();
  });

  it("names the same sender inside as outside", () => {
    const inner = openEnvelope(toBob("x", aliceSession).envelope, alice.publicKey, bob.secretKey);
    // Built by hand, because encryptMessageV2 writes one name in both places. The outer signature
    // is valid here, so only the comparison of the two names can refuse it.
    const payload = toB64(stripAndPad({ ...inner, from: bob.orvelId }));
    const wire = sealEnvelope(bob.publicKey, alice.orvelId, alice.signingSecretKey, payload, NOW);
    expect(open(wire)).toBeNull();
  });

  it("of a call opens within a minute only", () => {
    const wire = sealEnvelope(bob.publicKey, alice.orvelId, alice.signingSecretKey, "call", NOW);
    const at = (now: number) => openSealed(wire, bob.secretKey, knowsAlice, now);
    // The limit is inclusive and holds in both directions: 60,000 ms off still opens, 60,001
    // doesn't.
    expect(at(NOW + 60_000)).toEqual({ from: alice.orvelId, payload: "call", ts: NOW });
    expect(at(NOW - 60_000)).not.toBeNull();
    expect(at(NOW + 60_001)).toBeNull();
    expect(at(NOW - 60_001)).toBeNull();
    for (const part of ["ciphertext", "nonce", "epk"] as const) {
      expect(openSealed({ ...wire, [part]: "AAAA" }, bob.secretKey, knowsAlice, NOW)).toBeNull();
    }
  });

  it("needs the signature of the one it names", () => {
    // Names Alice but signs with Bob's key, so the check against Alice's key fails.
    const wire = sealEnvelope(bob.publicKey, alice.orvelId, bob.signingSecretKey, "x", NOW);
    expect(openSealed(wire, bob.secretKey, knowsAlice, NOW)).toBeNull();
  });
});

it("reads a header without post-quantum fields when they are empty", () => {
  const header = parseRatchetHeader({
    ratchetKeyB64: "AAAA",
    n: 1,
    pn: 2,
    ciphertextB64: "",
    nonceB64: "",
    pqPubB64: "",
  });
  // The empty field must be absent from the header, not present as an empty array. Four base64
  // characters give the three key bytes.
  expect(header).toEqual({ ratchetKey: new Uint8Array(3), n: 1, pn: 2 });
});
