/*
 * Follows sender keys through their life: stepping the chain, encrypting with one step of it, and
 * handing it to other members in a sealed box. Two identities made in an unlocked vault play
 * sender and recipient. All tests share one starting state, so none of the functions may change
 * it.
 */
import { beforeAll, expect, it, vi } from "vitest";
import { toB64, toHex, utf8 } from "@/utils/encoding";
import {
  advanceSenderKeyTo,
  decryptChannelMessage,
  deriveMessageKey,
  encryptChannelMessage,
  generateSenderKey,
  openSenderKeyDistribution,
  ratchetSenderKey,
  type SenderKeyState,
  sealSenderKeyFor,
  sealSenderKeyForRecipients,
} from "./channelKey";
import { createIdentity, type Identity } from "./identity";
import { nacl } from "./primitives";
import { vault } from "./vault";

let alice: Identity;
let bob: Identity;
beforeAll(async () => {
  await vault.unlock("self");
  alice = createIdentity("self");
  bob = createIdentity("self");
});

const start: SenderKeyState = { chainKey: new Uint8Array(32).fill(1), iteration: 5 };

it("keeps its chain and its message keys", () => {
  // Fixed values, because members must derive equal keys from equal chains: a changed label or
  // derivation shows up here.
  expect(toHex(ratchetSenderKey(start).chainKey)).toMatchInlineSnapshot(
    `"3620241e685d12d037e728808b1c49e782252f659fe3df413a7fde82907ab241"`,
  );
  expect(toHex(deriveMessageKey(start))).toMatchInlineSnapshot(
    `"18b039683334c7d9b9c76d1f1b6382b037457dea72f432a19cff91fc1c4d21fa"`,
  );
});

it("advances at most 2000 steps, and only forwards", () => {
  const three = ratchetSenderKey(ratchetSenderKey(ratchetSenderKey(start)));
  expect(advanceSenderKeyTo(start, 8)).toEqual(three);
  // The chain keys of the steps in between are zeroed on the way, but the caller's own must
  // survive.
  expect(start.chainKey).toEqual(new Uint8Array(32).fill(1));
  // With no step to take, the very same object comes back, not a copy.
  expect(advanceSenderKeyTo(start, 5)).toBe(start);
  // From 5 to 2005 is exactly 2000 steps. Below, 2006 is one too many, 4 lies behind and 5.5 is no
  // whole step.
  expect(advanceSenderKeyTo(start, 2005)?.iteration).toBe(2005);
  for (const target of [2006, 4, 5.5]) expect(advanceSenderKeyTo(start, target)).toBeNull();
});

it("counts its steps only as far as numbers can", () => {
  const at = (iteration: number) => ({ ...start, iteration });
  const last = Number.MAX_SAFE_INTEGER;
  expect(advanceSenderKeyTo(at(last - 1), last)?.iteration).toBe(last);
  // From 2 ** 53 on, adding 1 can give the same number again, so a loop towards `last + 3` would
  // never arrive. The check has to come before it.
  for (const [from, target] of [
    [last, last + 3],
    [-1, 5],
    [4.5, 5],
  ] as const) {
    expect(advanceSenderKeyTo(at(from), target)).toBeNull();
    // Sealing accepts any iteration; it is the recipient who refuses it. `last` itself would be
    // valid, so one more is sent in its place.
    const sent = sealSenderKeyFor(
      at(from === last ? last + 1 : from),
      "group_1",
      alice.orvelId,
      bob.publicKeyB64,
      alice.secretKey,
    );
    expect(openSenderKeyDistribution(sent, bob.secretKey, alice.publicKeyB64)).toBeNull();
  }
});

it("encrypts one message a step", () => {
  const { ciphertextB64, nonceB64, newSenderKey } = encryptChannelMessage("hello", start);
  expect(decryptChannelMessage(ciphertextB64, nonceB64, start)).toBe("hello");
  // The state has moved on by one step, and its message key no longer fits.
  expect(() => decryptChannelMessage(ciphertextB64, nonceB64, newSenderKey)).toThrow(
    "MAC verification failed",
  );
});

it("reaches a member, and only from the one who sent it", () => {
  const key = generateSenderKey();
  const sent = sealSenderKeyFor(key, "group_1", alice.orvelId, bob.publicKeyB64, alice.secretKey);
  expect(openSenderKeyDistribution(sent, bob.secretKey, alice.publicKeyB64)).toEqual({
    senderKey: key,
    senderOrvelId: alice.orvelId,
  });
  // Bob's key in place of Alice's: the box doesn't open for a sender who didn't seal it.
  expect(openSenderKeyDistribution(sent, bob.secretKey, bob.publicKeyB64)).toBeNull();

  // Sealed with Alice's real key, so the box opens, but it doesn't name its sender and is refused
  // for that.
  const nameless = utf8(JSON.stringify({ chainKeyB64: toB64(key.chainKey), iteration: 0 }));
  const nonce = nacl.randomBytes(24);
  const box = vault.box(alice.secretKey, nameless, nonce, bob.publicKey);
  const forged = { ciphertextB64: toB64(box), nonceB64: toB64(nonce) };
  expect(openSenderKeyDistribution(forged, bob.secretKey, alice.publicKeyB64)).toBeNull();
});

it("lets other work run after every 32nd member", async () => {
  const member = { orvelId: bob.orvelId, publicKeyB64: bob.publicKeyB64 };
  // Each pause shows up as one call of `setImmediate`.
  const turns = vi.spyOn(globalThis, "setImmediate");
  const sealFor = (count: number) =>
    sealSenderKeyForRecipients(
      start,
      "group_1",
      alice.orvelId,
      alice.secretKey,
      Array.from({ length: count }, () => member),
    );
  expect(await sealFor(32)).toHaveLength(32);
  // The pause comes before the 33rd member, not after the 32nd, so a full chunk with nobody behind
  // it has none.
  expect(turns).toHaveBeenCalledTimes(0);
  expect(await sealFor(33)).toHaveLength(33);
  expect(turns).toHaveBeenCalledTimes(1);
  turns.mockRestore();
});
