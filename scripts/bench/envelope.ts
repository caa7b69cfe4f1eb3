/*
 * Times the encryption of messages between two identities, without network or database. A first
 * message is sealed and read once, which gives each side its session; a second message then serves
 * for the timings of a running session. Sending and reading a first message are timed as well,
 * each with a fresh handshake in every round. The results carry aims as multiples of one X25519
 * operation.
 */
import {
  decryptMessageV2,
  encryptMessageV2,
  type FirstContact,
  openEnvelopeV2,
  parseRatchetHeader,
} from "@/crypto/envelope";
import { createIdentity } from "@/crypto/identity";
import { generatePreKeys } from "@/crypto/prekeySet";
import { initRatchet, type RatchetSession, ratchetDecrypt } from "@/crypto/ratchet";
import type { SealedEnvelope } from "@/crypto/sealedSender";
import { vault } from "@/crypto/vault";
import { type PreKeyBundle, performX3DH, performX3DHReceiver } from "@/crypto/x3dh";
import { fromB64, toB64 } from "@/utils/encoding";
import { type BenchResult, microsOf } from "./measure";

const TEXT = JSON.stringify({ type: "direct_msg", text: "See you at eight?", senderName: "Ann" });
const MESSAGE_AIM = 12;
const FIRST_MESSAGE_AIM = 25;

/** Two strangers, from the first message on. */
export async function benchEnvelopes(): Promise<BenchResult[]> {
  await vault.unlock("self");
  const alice = createIdentity("self");
  const bob = createIdentity("self");
  // One set whose single one-time prekey has the id 1; `opkSecrets.get(1)` and the ids in
  // `x3dhInit` below must agree with it.
  const set = generatePreKeys(bob, 1, 1);
  const bundle: PreKeyBundle = {
    identityKeyB64: bob.publicKeyB64,
    signingPublicKeyB64: bob.signingPublicKeyB64,
    signedPreKey: set.signedPreKey,
    oneTimePreKey: set.oneTimePreKeys[0],
    pqSignedPreKey: set.pqSignedPreKey,
  };
  // The stored secrets are opened once, outside the timed work, so the time for reading holds only
  // the handshake and the message.
  const spk = vault.openStored("self", "x25519prekey", set.signedPreKey.secretStored).key;
  const pqSpk = vault.openStored("self", "mlkem768", set.pqSignedPreKey.secretStored).key;
  const opk = vault.openStored("self", "x25519prekey", set.opkSecrets.get(1) ?? "").key;
  const firstContact: FirstContact = {
    block: { ik: alice.publicKeyB64, relay: null, root: toB64(new Uint8Array(32)) },
    senderSigningPublicKey: alice.signingPublicKey,
  };
  // Sealing and opening get the same time, however long the rounds take.
  const now = Date.now();
  const keyOfAlice = () => alice.signingPublicKey;

  // With `contact` the envelope also tells who the sender is, which a stranger needs; on a running
  // session it is left out.
  const seal = (session: RatchetSession, contact?: FirstContact) =>
    encryptMessageV2(
      TEXT,
      alice.orvelId,
      bob.publicKey,
      alice.signingSecretKey,
      session,
      now,
      contact,
    );

  // Alice's side: the handshake gives the root key, and `x3dhInit` carries what Bob needs to reach
  // the same one, namely her ephemeral key, the ids of his prekeys and the post-quantum
  // ciphertext. It must be set before sealing, as it travels with the message.
  const openSession = () => {
    const { rootKey, myEphemeralPublicKeyB64, pqCiphertextB64 } = performX3DH(alice, bundle);
    const peerSpk = fromB64(bundle.signedPreKey.publicKeyB64);
    const session = initRatchet("self", rootKey, peerSpk, true, null, null, pqSpk.publicKey);
    session.x3dhInit = {
      aliceEKB64: myEphemeralPublicKeyB64,
      spkId: 1,
      opkId: 1,
      pqCtB64: pqCiphertextB64,
    };
    return seal(session, firstContact);
  };

  // Bob's side, from nothing but the wire and his own secrets. It builds a new session at each
  // call, which is why the same first message can be read again in every round.
  const readFirst = (wire: SealedEnvelope): RatchetSession => {
    // The lookup finds no key for the sender, as with a stranger; `allowFirstContact` lets the
    // envelope through all the same.
    const inner = openEnvelopeV2(wire, bob.secretKey, () => null, now, { allowFirstContact: true });
    if (!inner?.x3dh?.pqCtB64) throw new Error("the first message doesn't open");
    const pq = { cipherText: fromB64(inner.x3dh.pqCtB64), pqSpkSecret: pqSpk };
    const ephemeral = fromB64(inner.x3dh.aliceEKB64);
    const rootKey = performX3DHReceiver(bob, spk, opk, alice.publicKey, ephemeral, pq);
    const { ratchet } = inner;
    const header = parseRatchetHeader(ratchet);
    const session = initRatchet(
      "self",
      rootKey,
      header.ratchetKey,
      false,
      { publicKey: spk.publicKey, secretKey: spk },
      { publicKey: pqSpk.publicKey, secretKey: pqSpk },
    );
    const nonce = fromB64(ratchet.nonceB64);
    const plaintext = ratchetDecrypt(session, header, fromB64(ratchet.ciphertextB64), nonce);
    if (!plaintext) throw new Error("the first message can't be read");
    return session;
  };

  const first = openSession();
  const bobSession = readFirst(first.wire);
  // Without `x3dhInit` the next messages no longer carry the handshake, as on a session that both
  // sides have.
  const { x3dhInit: _, ...aliceSession } = first.newState;
  const next = seal(aliceSession).wire;
  // Reads the same message in each round. It throws on failure, since a refusal would otherwise
  // pass for a very fast success.
  const readNext = () => {
    const read = decryptMessageV2(next, bob.secretKey, keyOfAlice, bobSession, now);
    if (!read) throw new Error("the message can't be read");
  };

  return [
    {
      name: "text on a running session: encrypt and seal",
      micros: microsOf(() => void seal(aliceSession)),
      limitX25519: MESSAGE_AIM,
    },
    {
      name: "text on a running session: open and decrypt",
      micros: microsOf(readNext),
      limitX25519: MESSAGE_AIM,
    },
    {
      name: "first message, post-quantum handshake: send",
      micros: microsOf(() => void openSession()),
      limitX25519: FIRST_MESSAGE_AIM,
    },
    {
      name: "first message, post-quantum handshake: read",
      micros: microsOf(() => void readFirst(first.wire)),
      limitX25519: FIRST_MESSAGE_AIM,
    },
    {
      name: "100 one-time prekeys and their set",
      micros: microsOf(() => void generatePreKeys(alice), 20),
    },
  ];
}
