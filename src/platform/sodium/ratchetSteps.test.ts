/*
 * Pins the exact bytes that a conversation produces, once with Diffie-Hellman alone and once with
 * ML-KEM beside it. Randomness is replaced by a fixed sequence, two states talk to each other with
 * one message held back, and digests of messages and states are compared with stored values. A
 * change to the key derivation, the layout or the order of random draws shows up as a different
 * digest.
 */
import { sha256 } from "@noble/hashes/sha2.js";
import { afterEach, expect, it, vi } from "vitest";
import { RATCHET_HEADER_LEN, RATCHET_STATE_LEN } from "@/crypto/ratchetCodec";
import { fromUtf8, toHex, utf8 } from "@/utils/encoding";
import { newDhPair, newPqPair } from "./ratchetKeys";
import { decrypt, encrypt, startAlice, startBob } from "./ratchetSteps";

afterEach(() => vi.restoreAllMocks());

function foreseeableRandomness(): void {
  let drawn = 0;
  vi.spyOn(crypto, "getRandomValues").mockImplementation((out) => {
    // The counter runs on across calls, so keys differ from one another: the first bytes are 0, 3,
    // 7, 11, and larger values wrap at 256.
    if (out instanceof Uint8Array) for (const i of out.keys()) out[i] = (drawn++ * 31) >> 3;
    return out;
  });
}

const digest = (...parts: Uint8Array[]) => {
  const hash = sha256.create();
  for (const part of parts) hash.update(part);
  return toHex(hash.digest()).slice(0, 32);
};

it.each([
  {
    hybrid: false,
    messages: [
      "5eb3d5f337d79dcc0e96766e9a4367b2",
      "38de2fc64a165f0eb180c944d66df545",
      "0eeebb4ddd2ae46acd8f4afe7fdf488a",
      "408880b9821543ed027f82e042cfc5ef",
    ],
    states: ["7c51833114aaf0ee1fabe22b337d02d8", "882b184d28938c2f4a1650258805640d"],
  },
  {
    hybrid: true,
    messages: [
      "78e9e9cd4ba19132f369b6914fe63c79",
      "03d6f96940da5c8b10c456ef08f96a1a",
      "d36a0cc76f07142393ea1b092fb57395",
      "a17ad4b2114db5ad6d10ebdeaf67dd95",
    ],
    states: ["af5bb69dccb5a619b225aa3ad36cfe79", "edb64ab84a8ce74f5ab5fa7e7004b54a"],
  },
])("writes the same bytes for the same keys (hybrid: $hybrid)", ({ hybrid, messages, states }) => {
  // Must come before the first key pair, as the prekeys are drawn from the same sequence.
  foreseeableRandomness();
  const rootKey = new Uint8Array(32).fill(9);
  const spk = newDhPair();
  const pqSpk = hybrid ? newPqPair() : null;
  const [alice, bob] = [new Uint8Array(RATCHET_STATE_LEN), new Uint8Array(RATCHET_STATE_LEN)];
  startAlice(alice, rootKey, spk.publicKey, pqSpk?.publicKey ?? null);
  startBob(bob, rootKey, spk, pqSpk);

  const say = (from: Uint8Array, text: string) => {
    const header = new Uint8Array(RATCHET_HEADER_LEN);
    return { text, header, box: encrypt(from, header, utf8(text)) };
  };
  const first = say(alice, "first");
  const late = say(alice, "late");
  const third = say(alice, "third");
  const sent = [first, late, third];
  // Reading the third message passes over number 1, whose key Bob's state then keeps for later.
  for (const { text, header, box } of [first, third]) {
    expect(fromUtf8(decrypt(bob, header, box))).toBe(text);
  }
  // Bob has a sending chain only since he read Alice's first message.
  const reply = say(bob, "reply");
  expect(fromUtf8(decrypt(alice, reply.header, reply.box))).toBe("reply");

  expect([...sent, reply].map(({ header, box }) => digest(header, box))).toEqual(messages);
  // Taken while the key of the late message is still stored; decrypting that message drops the
  // entry and would change Bob's digest.
  expect([alice, bob].map((state) => digest(state))).toEqual(states);
  expect(fromUtf8(decrypt(bob, late.header, late.box))).toBe("late");
});
