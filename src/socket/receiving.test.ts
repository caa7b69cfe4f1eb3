/*
 * Runs two phones against a fake relay in one process and checks that messages survive loss,
 * repetition, disorder, crossed openings and a lost session. Sending puts an envelope into the
 * other phone's `waiting` list, and receiving takes from that list and reports an outcome for each
 * envelope. Both phones share the stores and the database module, so each step first switches to
 * the profile of the phone that acts. The tests shape what arrives by editing `waiting` or by
 * setting `isLossy`.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { ensureDevicePreKeys, notePreKeysAccepted, type PreKeySet } from "@/crypto/prekeys";
import { vault } from "@/crypto/vault";
import * as db from "@/db/local";
import { moveToProfile } from "@/runtime/profileWork";
import { resetContacts, useContacts } from "@/store/contacts";
import { resetMessages } from "@/store/messages";
import type { ReceiveOutcome, WireEnvelope } from "@/types/wire";
import { FakeSocket } from "../../test/fakeSocket";
import { handleIncoming, handleIncomingV2, resetEnvelopeDedupe } from "./intake";
import { flushOutboxHook, sendProfileToHook } from "./recovery";
import { setLoggedIn, setRelaySocket } from "./relaySocket";
import { transmit } from "./transmit";

/** Two phones in one process: the one that does something has its profile in use. */
interface Phone {
  slot: string;
  identity: Identity;
  preKeys: PreKeySet;
  /** What the relay holds for it. */
  waiting: WireEnvelope[];
}

const phones = new Map<string, Phone>();
/**
 * Goes up by one with each envelope accepted, so no two get the same creation time unless a test
 * sets it.
 */
let relayTime = Date.now();
let isLossy = false;
const socket = new FakeSocket("", {});
socket.acknowledge = (event, payload) => {
  if (event === "prekeys:fetch") return { ok: true, bundle: bundleOf(String(payload.orvelId)) };
  // Prekeys are still handed out while envelopes get lost, so a lossy send fails at the envelope
  // itself and not before.
  if (isLossy) return { ok: false, error: "lost" };
  const envelope = payload as unknown as WireEnvelope;
  relayTime += 1;
  // The sender is added for plain `envelope` events only; under another event the receiver has to
  // learn it from the contents.
  const from = event === "envelope" ? { from: senderId } : {};
  phones.get(envelope.to)?.waiting.push({ ...envelope, ...from, createdAt: relayTime });
  return { ok: true };
};
let senderId = "";

function bundleOf(orvelId: string) {
  const phone = phones.get(orvelId);
  if (!phone) return null;
  const { signedPreKey, pqSignedPreKey, oneTimePreKeys } = phone.preKeys;
  // Taken off the list, so a one-time prekey is given out once; when they have run out, the bundle
  // goes without one.
  return { signedPreKey, pqSignedPreKey, oneTimePreKey: oneTimePreKeys.shift() };
}

/**
 * Contacts and messages held in memory belong to the phone used before, so they are cleared once
 * the profile has changed. `senderId` has to follow as well, since the relay stamps it on what is
 * sent next.
 */
async function use({ slot, identity }: Phone): Promise<void> {
  await moveToProfile(slot);
  resetContacts();
  resetMessages();
  senderId = identity.orvelId;
}

let slots = 0;
async function newPhone(): Promise<Phone> {
  const slot = `phone${slots++}`;
  await vault.unlock(slot);
  const identity = createIdentity(slot);
  await moveToProfile(slot);
  const preKeys = await ensureDevicePreKeys(identity);
  const phone = { slot, identity, preKeys, waiting: [] };
  phones.set(identity.orvelId, phone);
  return phone;
}

async function knows(phone: Phone, other: Phone): Promise<void> {
  await use(phone);
  const { orvelId, publicKeyB64, signingPublicKeyB64 } = other.identity;
  const rest = { name: orvelId, verified: false, addedAt: 1 };
  await useContacts.getState().addContact({ orvelId, publicKeyB64, signingPublicKeyB64, ...rest });
}

/**
 * The text doubles as the envelope's id, so sending the same text again stands for a retry of the
 * same message. Distinct messages therefore need distinct texts.
 */
async function send(from: Phone, to: Phone, text: string, id = text): Promise<void> {
  await use(from);
  const { orvelId, publicKeyB64 } = to.identity;
  const payload = JSON.stringify({ type: "direct_msg", text });
  await transmit(
    { id, recipientOrvelId: orvelId, recipientPublicKeyB64: publicKeyB64, payload },
    from.identity,
  );
}

const take = (phone: Phone, envelope: WireEnvelope): Promise<ReceiveOutcome> =>
  (envelope.epk ? handleIncomingV2 : handleIncoming)(envelope, phone.identity);

/**
 * Without a list it empties `waiting`; with one it leaves `waiting` alone. Envelopes are taken in
 * strict sequence, and outcomes keep their order, which the random test relies on to match them by
 * index.
 */
async function receive(
  phone: Phone,
  envelopes = phone.waiting.splice(0),
): Promise<ReceiveOutcome[]> {
  await use(phone);
  const outcomes: ReceiveOutcome[] = [];
  for (const envelope of envelopes) outcomes.push(await take(phone, envelope));
  return outcomes;
}

async function texts(phone: Phone, peer: Phone): Promise<string[]> {
  await use(phone);
  return (await db.loadMessagesByChat(peer.identity.orvelId)).map(({ body }) => body);
}

/** The same numbers for the same seed. */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    // `>>> 0` keeps the state an unsigned 32-bit number, so the quotient is at least 0 and below
    // 1.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

/** `a` has the greater Orvel ID: its openings win. */
let a: Phone;
let b: Phone;

beforeAll(() => {
  setRelaySocket(socket.asSocket());
  setLoggedIn(true);
});
beforeEach(async () => {
  // Receiving may call these hooks; as they do nothing here, no extra envelopes disturb the
  // expected outcomes.
  sendProfileToHook.register(async () => {});
  flushOutboxHook.register(async () => {});
  isLossy = false;
  const [one, other] = [await newPhone(), await newPhone()];
  [a, b] = one.identity.orvelId > other.identity.orvelId ? [one, other] : [other, one];
  await knows(a, b);
  await knows(b, a);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Counts on across tests, so every talk has texts, and thereby ids, of its own.
 */
let talks = 0;
const talk = async () => {
  await send(a, b, `a asks ${++talks}`);
  expect(await receive(b)).toEqual(["persisted"]);
  await send(b, a, `b answers ${talks}`);
  expect(await receive(a)).toEqual(["persisted"]);
};

describe("a session", () => {
  it("opens though the first envelopes were lost", async () => {
    isLossy = true;
    await expect(send(a, b, "hello")).rejects.toThrow("lost");
    isLossy = false;
    await send(a, b, "hello");
    await send(a, b, "again");
    // "again" arrives first, when `b` has no session yet, so it has to carry the opening too and
    // not leave that to "hello".
    expect(await receive(b, b.waiting.splice(0).reverse())).toEqual(["persisted", "persisted"]);
    await send(b, a, "answer");
    expect(await receive(a)).toEqual(["persisted"]);
    expect((await texts(b, a)).sort()).toEqual(["again", "hello"]);
    expect(await texts(a, b)).toEqual(["answer"]);
  });

  it("comes out of two first messages at the same moment, with nothing lost", async () => {
    for (const text of ["a1", "a2"]) await send(a, b, text);
    for (const text of ["b1", "b2", "b3"]) await send(b, a, text);
    // Holds back "b2", which `b` wrote in the session it opened itself before it had heard from
    // `a`. After ten more rounds `a` must still be able to read it.
    const late = a.waiting.splice(1, 1);
    await receive(a);
    await receive(b);
    for (let i = 4; i < 14; i++) {
      await send(b, a, `b${i}`);
      await send(a, b, `a${i}`);
      expect([...(await receive(a)), ...(await receive(b))]).toEqual(["persisted", "persisted"]);
    }
    expect(await receive(a, late)).toEqual(["persisted"]);
    // b1 to b3 and b4 to b13 make 13; the other way a1, a2 and a4 to a13 make 12.
    expect(await texts(a, b)).toHaveLength(13);
    expect(await texts(b, a)).toHaveLength(12);
  });

  it("survives an opening that the relay got long after it was made", async () => {
    await send(b, a, "slow");
    const slow = a.waiting.splice(0);
    await send(a, b, "a1");
    await receive(b);
    await send(b, a, "b1");
    await receive(a);
    // The old opening now bears the newest time of all, yet reading it mustn't break the session
    // that both have been using since.
    relayTime += 60_000;
    await receive(
      a,
      slow.map((envelope) => ({ ...envelope, createdAt: relayTime })),
    );
    await send(a, b, "a2");
    await send(b, a, "b2");
    expect([...(await receive(a)), ...(await receive(b))]).toEqual(["persisted", "persisted"]);
    expect((await texts(a, b)).sort()).toEqual(["b1", "b2", "slow"]);
    expect(await texts(b, a)).toEqual(["a1", "a2"]);
  });

  it("opens with prekeys that were replaced while the message waited", async () => {
    await send(a, b, "waited");
    await use(b);
    for (let week = 0; week < 4; week++) {
      // `b.preKeys` is replaced in each turn, so the next one notes the key of the latest set and
      // not the first one again.
      await notePreKeysAccepted(b.identity, b.preKeys.signedPreKey.keyId);
      b.preKeys = await ensureDevicePreKeys(b.identity);
    }
    expect(await receive(b)).toEqual(["persisted"]);
    expect(await texts(b, a)).toEqual(["waited"]);
  });
});

it("loses nothing when envelopes get lost, come twice and in any order", async () => {
  // A failing run can be repeated by giving its seed in `SEED`.
  const random = randomFrom(Number(process.env.SEED ?? 7));
  const sent: [string[], string[]] = [[], []];
  for (let round = 0; round < 12; round++) {
    for (let count = Math.floor(random() * 30); count > 0; count--) {
      const [from, to, list] = random() < 0.5 ? [a, b, sent[0]] : [b, a, sent[1]];
      const text = `r${round} ${count}`;
      list.push(text);
      isLossy = random() < 0.2;
      await send(from, to, text).catch(() => {});
      // What was lost is sent again without loss, so each text reaches the relay at least once;
      // about a tenth of the others are sent twice.
      if (isLossy || random() < 0.1) {
        isLossy = false;
        await send(from, to, text);
      }
    }
    for (const phone of [a, b]) {
      const mixed = phone.waiting.splice(0).sort(() => random() - 0.5);
      // `splice` cuts off the tail, which waits for a later round, and leaves the head in `mixed`.
      // With 10 envelopes and a draw of 0.3, 3 are received now and 7 wait.
      phone.waiting = mixed.splice(Math.floor(mixed.length * random()));
      phone.waiting.push(...mixed.filter(() => random() < 0.1));
      const outcomes = await receive(phone, mixed);
      // An envelope answered with "retry" isn't done with, so it goes back to the relay's queue as
      // it would in use.
      phone.waiting.push(...mixed.filter((_, i) => outcomes[i] === "retry"));
    }
    if (random() < 0.3) resetEnvelopeDedupe();
  }
  for (const phone of [a, b]) await receive(phone);
  // Waits, since messages that were held back may be read after `receive` has returned. Comparing
  // whole sorted lists catches a text stored twice as well as a missing one.
  await vi.waitFor(async () => expect((await texts(b, a)).sort()).toEqual(sent[0].sort()));
  await vi.waitFor(async () => expect((await texts(a, b)).sort()).toEqual(sent[1].sort()));
});

describe("an envelope that comes again", () => {
  it("is known, before and after a restart, and by another way", async () => {
    await send(a, b, "once");
    const [envelope] = b.waiting;
    // Each envelope comes twice in a row; the repeat is reported as "persisted" too, though its
    // text is stored once.
    const twice = b.waiting.splice(0).flatMap((one) => [one, one]);
    expect(await receive(b, twice)).toEqual(["persisted", "persisted"]);
    resetEnvelopeDedupe();
    await send(a, b, "once");
    expect(await receive(b)).toEqual(["persisted"]);
    // The relay gives it another id: it was read, and can't be read again.
    expect(await receive(b, [{ ...(envelope as WireEnvelope), id: "other" }])).toEqual([
      "persisted",
    ]);
    expect(await texts(b, a)).toEqual(["once"]);
    await talk();
  });

  it("is read again when the phone was killed before it was noted", async () => {
    await send(a, b, "killed");
    await use(b);
    // Makes noting the envelope fail after its text was stored, which is the state a kill between
    // the two steps would leave. The envelope stays in `waiting`, so it comes again below and
    // mustn't add a second copy.
    await db.withDb((connection) =>
      connection.execute(
        `CREATE TEMP TRIGGER killed BEFORE INSERT ON handled_envelopes
         BEGIN SELECT RAISE(ABORT, 'killed'); END`,
      ),
    );
    await expect(take(b, b.waiting[0] as WireEnvelope)).rejects.toThrow("killed");
    await db.withDb((connection) => connection.execute("DROP TRIGGER killed"));
    expect(await texts(b, a)).toEqual(["killed"]);
    expect(await receive(b)).toEqual(["persisted"]);
    expect(await texts(b, a)).toEqual(["killed"]);
    await talk();
  });
});

describe("a message far ahead of the others", () => {
  beforeEach(async () => {
    await talk();
    // "m54" has 54 unread messages before it: the talk let `a` start a new chain, in which it is
    // number 55.
    for (let i = 0; i < 55; i++) await send(a, b, `m${i}`);
  });

  it("waits for them", async () => {
    const last = b.waiting.splice(-1);
    expect(await receive(b, last)).toEqual(["retry"]);
    await receive(b);
    // 55 and the one from the talk make 56, so "m54" was read without being handed over again; the
    // repeat below is then already known.
    await vi.waitFor(async () => expect(await texts(b, a)).toHaveLength(56));
    expect(await receive(b, last)).toEqual(["persisted"]);
  });

  it("is read when they don't come", async () => {
    // Only the timeouts are faked, and they still move along with real time, so other waits don't
    // hang.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    expect(await receive(b, b.waiting.splice(-1))).toEqual(["retry"]);
    await vi.advanceTimersByTimeAsync(10_000);
    await vi.waitFor(async () => expect(await texts(b, a)).toContain("m54"));
    // The 54 that were passed over stay readable after "m54"; the set folds their outcomes into
    // one value.
    expect(new Set(await receive(b))).toEqual(new Set(["persisted"]));
  });
});

describe("a session that one side has lost", () => {
  it("is opened anew after one nudge, and works again", async () => {
    await talk();
    await use(b);
    const peerId = a.identity.orvelId;
    const backup = String(await db.loadRatchetSession(peerId));
    await talk();
    await use(b);
    // Puts `b` back to where it was before the second talk. The newer session has to go first,
    // since former sessions are tried too and could still read what comes next.
    await db.deleteAllSessions(peerId);
    await db.saveRatchetSession(peerId, backup);
    vi.spyOn(Date, "now").mockImplementation(() => relayTime + 60_000);

    await send(a, b, "unreadable");
    const [unreadable] = b.waiting as [WireEnvelope];
    // "persisted" says here that the envelope is dealt with, not that it was read.
    expect(await receive(b)).toEqual(["persisted"]);
    const nudge = socket.payloadOf("envelope") as unknown as WireEnvelope;
    expect(nudge).toMatchObject({ to: peerId, wakeHint: "silent" });
    expect(await receive(b, [unreadable])).toEqual(["persisted"]);
    // The very same object as before, so the repeat didn't set off a second nudge.
    expect(socket.payloadOf("envelope")).toBe(nudge);

    const sendProfile = vi.fn(async () => {});
    sendProfileToHook.register(sendProfile);
    // The nudge was picked from the socket as `b` sent it, so the sender that the relay adds is
    // filled in by hand.
    expect(await receive(a, [{ ...nudge, from: b.identity.orvelId }])).toEqual(["persisted"]);
    expect(sendProfile).toHaveBeenCalledOnce();
    await talk();
    // One text from each of the three talks; "unreadable" isn't among them.
    expect(await texts(b, a)).toHaveLength(3);
  });
});
