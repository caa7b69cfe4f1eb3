/*
 * Tests ratchet sessions from the outside, first with long random traffic between two parties,
 * then rule by rule, then with sessions stored in an older form. `newPair` builds two matching
 * ends, `write` turns text into a letter, `read` opens it at the other end, and `forge` spoils
 * one. A session holds its state sealed by the vault, so both profiles are unlocked before the
 * first test. The random run shows its seed in the test name, and setting RATCHET_SEED to that
 * number repeats its choices, though not the keys.
 */
import { beforeAll, describe, expect, it, vi } from "vitest";
import { fromB64, fromUtf8, toB64, utf8 } from "@/utils/encoding";
import { ml_kem768, nacl } from "./primitives";
import {
  cloneState,
  initRatchet,
  MAX_SKIPPED_KEYS,
  type RatchetSession,
  ratchetDecrypt,
  ratchetEncrypt,
  reviveRatchetState,
  serializeRatchetState,
  trimOldSkippedKeys,
} from "./ratchet";
import { decodeRatchetState, type RatchetHeader, type RatchetState } from "./ratchetCodec";
import { vault } from "./vault";

const ALICE = "alice";
const BOB = "bob";
const rootKey = new Uint8Array(32).fill(7);

/**
 * Carries the plain text along with the encrypted parts, so that whoever reads it can be checked
 * against it.
 */
interface Letter {
  text: string;
  header: RatchetHeader;
  ciphertext: Uint8Array;
  nonce: Uint8Array;
}

beforeAll(async () => {
  await vault.unlock(ALICE);
  await vault.unlock(BOB);
});

function newPair(hybrid: boolean): { alice: RatchetSession; bob: RatchetSession } {
  // Bob starts from the whole pair, Alice only from its public half. The ML-KEM pair is split in
  // the same way, and left out when the session is not hybrid.
  const spk = nacl.box.keyPair();
  const pqSpk = hybrid ? ml_kem768.keygen() : null;
  return {
    alice: initRatchet(ALICE, rootKey, spk.publicKey, true, null, null, pqSpk?.publicKey),
    bob: initRatchet(BOB, rootKey, new Uint8Array(32), false, spk, pqSpk, null),
  };
}

const write = (session: RatchetSession, text: string): Letter => ({
  text,
  ...ratchetEncrypt(session, utf8(text)),
});

function read(session: RatchetSession, letter: Letter) {
  const { header, ciphertext, nonce } = letter;
  const plaintext = ratchetDecrypt(session, header, ciphertext, nonce);
  // A letter that does not decrypt stays null, while an empty text comes out as "". Headers that
  // the ratchet refuses throw instead, see `readOrRefuse`.
  return plaintext && fromUtf8(plaintext);
}

/** A small generator, so that a run can be repeated by its seed. */
function seeded(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // `| 0` wraps the sum to 32 bits.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    // `>>> 0` makes the number unsigned, so the remainder lies between 0 and `below` - 1 and is
    // not negative.
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below;
  };
}

/**
 * Flips the lowest bit of one byte in a copy. The position wraps around: 500 in an array of 32
 * bytes hits byte 20.
 */
const altered = (bytes: Uint8Array, at: number): Uint8Array => {
  const copy = Uint8Array.from(bytes);
  copy[at % copy.length] = (copy[at % copy.length] ?? 0) ^ 1;
  return copy;
};

function forge(letter: Letter, pick: (below: number) => number): Letter {
  const { header, ciphertext, nonce } = letter;
  const { ratchetKey, n, pn, pqPub, pqCt } = header;
  const at = pick(1000);
  // Each spoils one thing and leaves the given letter untouched, so the genuine one can still be
  // read later. The false counters lie 1 to 100 beyond the true ones.
  const forgeries: Letter[] = [
    { ...letter, ciphertext: altered(ciphertext, at) },
    { ...letter, nonce: altered(nonce, at) },
    { ...letter, header: { ...header, n: n + 1 + pick(100) } },
    { ...letter, header: { ...header, pn: pn + 1 + pick(100) } },
    { ...letter, header: { ...header, ratchetKey: altered(ratchetKey, at) } },
    { ...letter, header: { ...header, ratchetKey: new Uint8Array(32) } },
  ];
  // Hybrid letters add three more: a changed ML-KEM key, a changed ciphertext, and a header
  // without either, as if the session had not been hybrid.
  if (pqPub && pqCt) {
    forgeries.push(
      { ...letter, header: { ...header, pqPub: altered(pqPub, at) } },
      { ...letter, header: { ...header, pqCt: altered(pqCt, at) } },
      { ...letter, header: { ratchetKey, n, pn } },
    );
  }
  return forgeries[pick(forgeries.length)] ?? letter;
}

/**
 * A null and an exception both count as a refusal.
 */
function readOrRefuse(session: RatchetSession, letter: Letter): string | null {
  try {
    return read(session, letter);
  } catch {
    return null;
  }
}

describe("two parties on a bad road", () => {
  // Drawn while the tests are being collected, because the name needs it. Both variants run with
  // the same seed.
  const seed = Number(process.env.RATCHET_SEED ?? Math.floor(Math.random() * 1e9));

  it.each([true, false])(`agree in the end (hybrid: %s, RATCHET_SEED=${seed})`, (hybrid) => {
    const pick = seeded(seed);
    const { alice, bob } = newPair(hybrid);
    const sides = [
      { session: alice, inbox: [] as Letter[], seen: [] as Letter[] },
      { session: bob, inbox: [] as Letter[], seen: [] as Letter[] },
    ] as const;
    const [a, b] = sides;
    // Bob has no chain to send with until he has read a letter, so this must come before the
    // random steps.
    expect(read(bob, write(alice, "hello"))).toBe("hello");

    for (let step = 0; step < 2500; step++) {
      const [me, peer] = pick(2) ? [a, b] : [b, a];
      // Nothing waits so long that its key would have made room for newer ones.
      const next = me.inbox.length > 15 ? 0 : pick(me.inbox.length || 1);
      // Undefined when the inbox is empty; the `|| 1` above avoids a remainder by zero, which
      // would be NaN.
      const letter = me.inbox[next];
      // Out of 20: 0 to 8 write, 9 to 15 read, 16 loses a letter, 17 repeats an old one, 18 and 19
      // forge. With an empty inbox the step writes, whatever was drawn.
      const action = pick(20);
      if (action < 9 || !letter) {
        // An inbox holds at most 16 letters. When the peer's is full, the step does nothing.
        if (peer.inbox.length <= 15) peer.inbox.push(write(me.session, `${step}`));
      } else if (action < 16) {
        me.inbox.splice(next, 1);
        // The letter may come from anywhere in the inbox, so this also covers letters that arrive
        // out of order.
        expect(read(me.session, letter)).toBe(letter.text);
        me.seen.push(letter);
      } else if (action === 16) {
        me.inbox.splice(next, 1); // lost
      } else {
        // Kept to compare by identity below: a refused letter must leave the very same objects in
        // the session, not just equal ones.
        const { sealed, info } = me.session;
        const repeated = me.seen[pick(me.seen.length || 1)];
        // Before anything has been read there is nothing to repeat, and 17 forges too. The genuine
        // letter stays in the inbox and must still open later.
        const bad = action === 17 && repeated ? repeated : forge(letter, pick);
        expect(readOrRefuse(me.session, bad)).toBeNull();
        expect(me.session.sealed).toBe(sealed);
        expect(me.session.info).toBe(info);
      }
      if (pick(50) === 0) {
        trimOldSkippedKeys(me.session, MAX_SKIPPED_KEYS);
        const stored = serializeRatchetState(me.session);
        // Replaces the fields within the object, since `sides` refers to this session and must go
        // on with the revived state.
        Object.assign(me.session, reviveRatchetState(stored, me.session.slot));
        expect(serializeRatchetState(me.session)).toBe(stored);
      }
    }

    // What still waits must open after all the losses and forgeries, and each side must then reach
    // the other with a new letter.
    for (const [me, peer] of [
      [a, b],
      [b, a],
    ] as const) {
      for (const letter of me.inbox) expect(read(me.session, letter)).toBe(letter.text);
      expect(read(peer.session, write(me.session, "goodbye"))).toBe("goodbye");
    }
  });
});

describe("a session", () => {
  it("keeps the keys of the last 50 messages that it passed over", () => {
    const { alice, bob } = newPair(true);
    const letters = Array.from({ length: 53 }, (_, n) => write(alice, `${n}`));
    const [first, second, third] = letters as [Letter, Letter, Letter];
    expect(read(bob, first)).toBe("0");
    // Going from 0 to 52 passes over 1 to 51, which is 51 letters, one more than is kept. So the
    // key of 1 is dropped and that of 2 remains.
    expect(read(bob, letters[52] as Letter)).toBe("52");
    expect(read(bob, second)).toBeNull();
    expect(read(bob, third)).toBe("2");
    expect(read(bob, write(alice, "on"))).toBe("on");
  });

  it("refuses what its peer could not have sent", () => {
    const { alice, bob } = newPair(true);
    const letter = write(alice, "text");
    const { header } = letter;
    // Returns a function, as `toThrow` has to make the call itself.
    const reading = (change: Partial<RatchetHeader>) => () =>
      read(bob, { ...letter, header: { ...header, ...change } });

    expect(() => write(bob, "too early")).toThrow("Cannot encrypt without a sender chain key");
    expect(reading({ n: 4294967295 })).toThrow("Too many skipped messages");
    expect(reading({ ratchetKey: new Uint8Array(32) })).toThrow("low-order point attack");
    expect(reading({ pqPub: undefined, pqCt: undefined })).toThrow("possible downgrade attack");
    expect(reading({ pqCt: new Uint8Array(1088) })).toThrow("bad or all-zero ML-KEM material");
    // Alice gets a letter under the key she already holds for Bob. It starts no new chain, and she
    // has none to receive with, as he has not written yet.
    expect(() =>
      read(alice, { ...letter, header: { ...header, ratchetKey: alice.info.dhr as Uint8Array } }),
    ).toThrow("No receiver chain key");
    // One byte short of a nonce, and in the next line one short of a tag: both give null and do
    // not throw.
    expect(ratchetDecrypt(bob, header, letter.ciphertext, new Uint8Array(23))).toBeNull();
    expect(ratchetDecrypt(bob, header, new Uint8Array(15), letter.nonce)).toBeNull();
    // After all these refusals the genuine letter still opens, so none of them has moved Bob's
    // session.
    expect(read(bob, letter)).toBe("text");
  });

  it("opens only in its own profile, and unchanged", () => {
    const { alice } = newPair(false);
    const rejected = "Ratchet: sealed state rejected";
    // Bob's profile is unlocked as well, so the refusal comes from the tie to the profile and not
    // from a locked vault.
    expect(() => write({ ...alice, slot: BOB }, "")).toThrow(rejected);
    expect(() => write({ ...alice, sealed: altered(alice.sealed, 500) }, "")).toThrow(rejected);
    expect(() => reviveRatchetState(serializeRatchetState(alice), BOB)).toThrow(
      "ratchetSerde: session of another profile",
    );
  });

  it("starts from the right keys only, and leaves the caller's alone", () => {
    const spk = nacl.box.keyPair();
    // Has its own copy of the secret key, so that `spk` can show afterwards whether the caller's
    // bytes were changed.
    const pair = { publicKey: spk.publicKey, secretKey: spk.secretKey.slice() };
    // Lives in the vault under Alice, while `begin` starts sessions for Bob.
    const foreign = vault.generate(ALICE, "x25519prekey").key;
    const held = vault.liveKeys();
    const begin = (initiator: boolean, own: Parameters<typeof initRatchet>[4]) => () =>
      initRatchet(BOB, rootKey, spk.publicKey, initiator, own, null, null);

    expect(begin(true, pair)).toThrow("the initiator starts from a fresh pair");
    expect(begin(false, null)).toThrow("the receiver must start from its SPK pair");
    expect(begin(false, { publicKey: foreign.publicKey, secretKey: foreign })).toThrow(
      "Ratchet: SPK/PQSPK of another profile",
    );
    // `begin` only prepares the call, hence the second pair of parentheses.
    begin(false, pair)();
    expect(pair).toEqual(spk);
    expect(rootKey).toEqual(new Uint8Array(32).fill(7));
    // The count is back where it was: neither the refused starts nor the successful one left a key
    // behind in the vault.
    expect(vault.liveKeys()).toBe(held);
  });

  it("keeps its opening until told otherwise", () => {
    const { alice } = newPair(false);
    const x3dhInit = { aliceEKB64: "AA==", spkId: 1, opkId: null };
    const opened = { ...alice, x3dhInit };
    const copy = cloneState(opened);
    expect(copy).toEqual(opened);
    // Equal but not the same object, so a change to the copy's opening does not reach the
    // original.
    expect(copy.x3dhInit).not.toBe(x3dhInit);
    expect(reviveRatchetState(serializeRatchetState(opened), ALICE)).toEqual(opened);
    // Fields that are not set are missing from the stored text, not written as null.
    const { createdAtMs: _, ...timeless } = alice;
    expect(Object.keys(JSON.parse(serializeRatchetState(timeless)))).toEqual([
      "v",
      "slot",
      "sealed",
      "info",
    ]);
  });
});

describe("a session from before the vault", () => {
  const list = (length: number, value: number) => new Array<number>(length).fill(value);
  const pub = toB64(new Uint8Array(32).fill(5));
  // Byte arrays appear in three shapes: a serialized Buffer, an object with numbered keys, and a
  // plain list. Of the skipped keys, the first has no number and the second a key of 31 bytes, so
  // neither may survive; the 60 after them are sound.
  const legacy = {
    v: 2,
    DHs: {
      publicKey: { type: "Buffer", data: list(32, 1) },
      secretKey: Object.fromEntries(list(32, 2).entries()),
    },
    DHr: list(32, 5),
    RK: list(32, 3),
    CKr: list(32, 4),
    Ns: 1,
    Nr: 80,
    PN: 0,
    MKSKIPPED: [
      ["no number", list(32, 1)],
      [`${toB64(new Uint8Array(31))}:1`, list(32, 1)],
      ...Array.from({ length: 60 }, (_, n) => [`${pub}:${n}`, list(32, n)]),
    ],
    createdAtMs: 5,
  };

  it("is sealed when it is read, with its newest skipped keys", () => {
    const { ratchetImport } = vault;
    let plain: RatchetState | undefined;
    vi.spyOn(vault, "ratchetImport").mockImplementationOnce((slot, state) => {
      // The one place where the test can see the plain keys, as the returned session holds them
      // sealed.
      plain = decodeRatchetState(state);
      return ratchetImport(slot, state);
    });
    const session = reviveRatchetState(JSON.stringify(legacy), ALICE);
    expect(plain?.DHs.secretKey).toEqual(new Uint8Array(32).fill(2));
    // Of the numbers 0 to 59 the last 50 remain, 10 to 59 in their old order. Each key was filled
    // with its own number, so its first byte shows that number and key still belong together.
    expect(plain?.skipped.map(({ n, mk }) => [n, mk[0]])).toEqual(
      Array.from({ length: 50 }, (_, i) => [i + 10, i + 10]),
    );
    expect(session).toMatchObject({ slot: ALICE, createdAtMs: 5, info: { Nr: 80, hasCKr: true } });
    expect(session.info.dhr).toEqual(fromB64(pub));
    // Read as version 2, written back as version 3.
    expect(JSON.parse(serializeRatchetState(session)).v).toBe(3);
  });

  it.each([
    { change: { RK: list(31, 3) }, message: "bad RK" },
    { change: { DHs: null }, message: "bad DHs.publicKey" },
    { change: { PQs: { publicKey: list(1184, 0) } }, message: "bad PQs.secretKey" },
    { change: { Nr: -1 }, message: "bad Nr" },
  ])("names what is wrong: $message", ({ change, message }) => {
    // The change replaces a single field of a session that is otherwise valid, so the message must
    // name exactly that field.
    const text = JSON.stringify({ ...legacy, ...change });
    expect(() => reviveRatchetState(text, ALICE)).toThrow(
      `ratchetSerde: legacy session: ${message}`,
    );
  });
});
