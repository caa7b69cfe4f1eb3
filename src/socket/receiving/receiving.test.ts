/*
 * Runs two phones, `a` and `b`, against a fake relay and checks that their sessions recover from
 * lost, late, repeated, reordered and unreadable envelopes. `send` leaves envelopes in the other
 * person's `waiting`, and `receive` hands them to that person's app and gives one outcome for
 * each. Tests take envelopes out of `waiting` to delay, copy or shuffle them, and move
 * `relay.time` or mock `Date.now` to let time pass. Code that touches the database directly needs
 * `use` first, for it works on the profile in use.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { setContactDeliveryToken } from "@/crypto/deliveryToken";
import { encryptWithRatchet, parseRatchetHeader } from "@/crypto/envelope";
import { generatePreKeys } from "@/crypto/prekeySet";
import { ensureDevicePreKeys, notePreKeysAccepted } from "@/crypto/prekeys";
import { ratchetDecrypt } from "@/crypto/ratchet";
import { vault } from "@/crypto/vault";
import * as db from "@/db/local";
import { setContactMailboxRoot } from "@/net/mailboxId";
import { inOwnTime, inRelayTime } from "@/net/relayClock";
import { useContacts } from "@/store/contacts";
import type { WireEnvelope } from "@/types/wire";
import { CAP_INNER_IDS } from "@/utils/caps";
import { DAY_MS } from "@/utils/durations";
import { fromB64, toB64 } from "@/utils/encoding";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  receiveAtOnce,
  relay,
  send,
  sendPayload,
  startFakeRelay,
  take,
  texts,
  use,
} from "../../../test/people";
import { flushOutbox } from "../outbox";
import { getOrCreateSession, saveSessionState } from "../sessions";
import { resetEnvelopeDedupe } from "./intake";

/** The same numbers for the same seed. */
function randomFrom(seed: number): () => number {
  // `Math.imul` keeps the low 32 bits and `>>> 0` makes them unsigned, so results lie from 0 up
  // to, but not including, 1. Seed 7 gives the state 1025555898 and thus about 0.2388 first.
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

/** `a` has the greater Orvel ID: its openings win. */
let a: Person;
let b: Person;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }); // or profiles leave after a second
  startFakeRelay();
  const [one, other] = [await newPerson(), await newPerson()];
  // The IDs are new for each test, and `holdsOn` lets their order decide between two openings.
  // Unsorted, the tests would take one course or the other by chance.
  [a, b] = one.identity.orvelId > other.identity.orvelId ? [one, other] : [other, one];
  await introduce(a, b);
  await introduce(b, a);
});
afterEach(() => {
  // Also ends the mocks of `Date.now`, which would otherwise leave the next test months ahead.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Counted on across all tests, so that no two talks send the same text: a text sent again stands
 * for the same message.
 */
let talks = 0;
/**
 * One text each way, both read: afterwards each side has heard the other in the session, and no
 * opening is left unanswered.
 */
const talk = async () => {
  await send(a, b, `a asks ${++talks}`);
  expect(await receive(b)).toEqual(["persisted"]);
  await send(b, a, `b answers ${talks}`);
  expect(await receive(a)).toEqual(["persisted"]);
};

describe("a session", () => {
  it("opens though the first envelopes were lost", async () => {
    relay.isLossy = true;
    await expect(send(a, b, "hello")).rejects.toThrow("lost");
    relay.isLossy = false;
    await send(a, b, "hello");
    await send(a, b, "again");
    // Turned round, the later text comes first. `b` has no session yet, so that text has to open
    // one by itself, and "hello" is then read in it.
    expect(await receive(b, b.waiting.splice(0).reverse())).toEqual(["persisted", "persisted"]);
    await send(b, a, "answer");
    expect(await receive(a)).toEqual(["persisted"]);
    expect((await texts(b, a)).sort()).toEqual(["again", "hello"]);
    expect(await texts(a, b)).toEqual(["answer"]);
  });

  it("comes out of two first messages at the same moment, with nothing lost", async () => {
    for (const text of ["a1", "a2"]) await send(a, b, text);
    for (const text of ["b1", "b2", "b3"]) await send(b, a, text);
    // Takes out "b2", written in the session that `b` opened. As the opening of `a` wins, it has
    // to be readable in a former session ten rounds later.
    const late = a.waiting.splice(1, 1);
    await receive(a);
    await receive(b);
    for (let i = 4; i < 14; i++) {
      await send(b, a, `b${i}`);
      await send(a, b, `a${i}`);
      // After a second their profiles leave as well, if the machine is slow.
      const outcomes = new Set([...(await receive(a)), ...(await receive(b))]);
      expect([...outcomes]).toEqual(["persisted"]);
    }
    expect(await receive(a, late)).toEqual(["persisted"]);
    // `b` has sent 3 texts and then 10, `a` 2 and then 10. The numbers include the one that came
    // late.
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
    // By its new time the old opening is a minute younger than anything `a` has read, although `b`
    // has moved to the other session since. Both sides must still read each other, whichever
    // session each writes in.
    relay.time += 60_000;
    await receive(
      a,
      slow.map((envelope) => ({ ...envelope, createdAt: relay.time })),
    );
    await send(a, b, "a2");
    await send(b, a, "b2");
    expect([...(await receive(a)), ...(await receive(b))]).toEqual(["persisted", "persisted"]);
    expect((await texts(a, b)).sort()).toEqual(["b1", "b2", "slow"]);
    expect(await texts(b, a)).toEqual(["a1", "a2"]);
  });

  it("gives way to a new one though the clock was days ahead when it was read last", async () => {
    relay.time += 3 * DAY_MS;
    await talk();
    // The session was last read at a time three days ahead of the opening that follows. Comparing
    // times alone would take that opening for an old one and set it aside.
    relay.time -= 3 * DAY_MS;
    await use(b);
    await db.deleteAllSessions(a.identity.orvelId);
    await send(b, a, "b has lost all");
    expect(await receive(a)).toEqual(["persisted"]);
    // `b` has deleted the former session, so it can read this only if `a` has changed to the new
    // one.
    await send(a, b, "a follows");
    expect(await receive(b)).toEqual(["persisted"]);
  });

  it("isn't opened with someone who is no contact, and costs them no prekey", async () => {
    const stranger = await newPerson();
    const { length } = stranger.preKeys.oneTimePreKeys;
    await expect(send(a, stranger, "hello")).rejects.toThrow("contact_not_found");
    expect(stranger.preKeys.oneTimePreKeys).toHaveLength(length);
  });

  it("is of use to both sides, though the relay gives another signing key for it", async () => {
    const liar = await newPerson();
    const { signedPreKey } = b.preKeys;
    // The signature fits the signing key in the same bundle, so the bundle agrees with itself and
    // only the contact's real key differs from it.
    const signature = vault.sign(
      liar.identity.signingSecretKey,
      fromB64(signedPreKey.publicKeyB64),
    );
    const bundle = {
      signedPreKey: { ...signedPreKey, signatureB64: toB64(signature) },
      signingPublicKeyB64: liar.identity.signingPublicKeyB64,
    };
    const { acknowledge } = relay.socket;
    // Replaces the answer to this one event and passes on all others. It is put back after the
    // first text, which is when the session is made.
    relay.socket.acknowledge = (event, payload) =>
      event === "prekeys:fetch" ? { ok: true, bundle } : acknowledge(event, payload);
    await send(a, b, "hello");
    relay.socket.acknowledge = acknowledge;
    await receive(b);

    await setContactDeliveryToken(a.identity.orvelId, "token"); // from now on b seals, and signs
    await send(b, a, "hi");
    expect(a.waiting).toMatchObject([{ epk: expect.any(String) }]);
    expect(await receive(a)).toEqual(["persisted"]);
    const { signingPublicKeyB64 } = b.identity;
    // What is stored in the end is the key of `b`, and not the one that the relay gave.
    expect(await db.getContact(b.identity.orvelId)).toMatchObject({ signingPublicKeyB64 });
  });

  it("is read on in though another one has begun, also after thousands of messages", async () => {
    await talk();
    const sessionOf = async (own: Person, peer: Person) => {
      await use(own);
      const { orvelId, publicKeyB64 } = peer.identity;
      return getOrCreateSession(orvelId, publicKeyB64, own.identity);
    };
    const writing = await sessionOf(a, b);
    // These never go through the relay. Encrypting them moves the sending side on by 2001
    // messages, and that state has to be saved for the later `send` to go on from there.
    const before = Array.from({ length: 2001 }, () => encryptWithRatchet(writing, "read before"));
    await saveSessionState(b.identity.orvelId, writing);
    const reading = await sessionOf(b, a);
    // Reading numbers 1000 and 2000 skips 1000 messages and then 999, so the session holds on to
    // the keys of 1999 unread ones when it is set aside.
    for (const at of [1000, 2000]) {
      const message = before[at] ?? expect.fail();
      const ciphertext = fromB64(message.ciphertextB64);
      ratchetDecrypt(reading, parseRatchetHeader(message), ciphertext, fromB64(message.nonceB64));
    }
    await saveSessionState(a.identity.orvelId, reading);
    await db.setSessionAside(a.identity.orvelId);
    await send(b, a, "in a new session");
    // `a` hasn't read the new opening yet and still writes in the old session, which `b` has to
    // find among its former ones.
    await send(a, b, "before that has come");
    expect(await receive(b)).toEqual(["persisted"]);
  });

  it("opens with prekeys that were replaced while the message waited", async () => {
    await send(a, b, "waited");
    await use(b);
    // The message is bound to the first set of prekeys. Its secrets have to outlast all four
    // rounds, or the opening couldn't be answered.
    for (let week = 0; week < 4; week++) {
      await notePreKeysAccepted(b.identity, b.preKeys.signedPreKey.keyId);
      b.preKeys = await ensureDevicePreKeys(b.identity);
    }
    expect(await receive(b)).toEqual(["persisted"]);
    expect(await texts(b, a)).toEqual(["waited"]);
  });
});

it("forgets the keys of old mail once no relay can have any", async () => {
  await send(a, b, "a1");
  await send(b, a, "b1");
  await receive(a);
  await receive(b);
  await use(a);
  // The two openings crossed, so `a` has one session set aside. The shorter time has to be tried
  // first, as what is forgotten doesn't come back.
  const keptAfterDays = async (days: number) => {
    vi.spyOn(Date, "now").mockReturnValue(relay.time + days * DAY_MS);
    await db.forgetOldMail();
    return (await db.loadFormerSessions(b.identity.orvelId)).length;
  };
  expect([await keptAfterDays(31), await keptAfterDays(33)]).toEqual([1, 0]);
});

it("doesn't bring back a deleted text that is repeated after two months and waits for another", async () => {
  await send(a, b, "deleted");
  await receive(b);
  // Removes the text but not the record of its envelope, so the record alone can tell that this
  // message was here before.
  await db.withDb((connection) => connection.execute("DELETE FROM messages"));
  vi.spyOn(Date, "now").mockReturnValue(relay.time + 91 * DAY_MS);
  await db.forgetOldMail();
  resetEnvelopeDedupe();
  await send(a, b, "deleted");
  // The outcome says that the envelope is dealt with, not that a text was stored: the list below
  // stays empty.
  expect(await receive(b)).toEqual(["persisted"]);
  expect(await texts(b, a)).toEqual([]);
});

it("loses nothing when envelopes get lost, come twice and in any order", async () => {
  // Timers also run on with real time here, so waits inside the app end without each being
  // advanced by hand.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  // Each envelope to `b` bears another id than its message.
  await use(a);
  await setContactMailboxRoot(b.identity.orvelId, toB64(new Uint8Array(32)));
  await useContacts.getState().updateContactCaps(b.identity.orvelId, [CAP_INNER_IDS]);
  const random = randomFrom(Number(process.env.SEED ?? 7));
  const sent: [string[], string[]] = [[], []];
  for (let round = 0; round < 12; round++) {
    // Up to 29 texts a round. With seed 7 the first draw of about 0.2388 gives 7.
    for (let count = Math.floor(random() * 30); count > 0; count--) {
      const [from, to, list] = random() < 0.5 ? [a, b, sent[0]] : [b, a, sent[1]];
      const text = `r${round} ${count}`;
      list.push(text);
      relay.isLossy = random() < 0.2;
      // A lost send rejects, which is expected here. The text is then sent again below, as are one
      // in ten of those that did arrive, which makes duplicates.
      await send(from, to, text).catch(() => {});
      if (relay.isLossy || random() < 0.1) {
        relay.isLossy = false;
        await send(from, to, text);
      }
    }
    for (const phone of [a, b]) {
      const mixed = phone.waiting.splice(0).sort(() => random() - 0.5);
      // `splice` leaves the front part in `mixed` to be delivered now and puts the rest back. Of 8
      // envelopes and a draw of 0.25, 2 are delivered and 6 wait.
      phone.waiting = mixed.splice(Math.floor(mixed.length * random()));
      phone.waiting.push(...mixed.filter(() => random() < 0.1));
      const outcomes = await (random() < 0.5 ? receive : receiveAtOnce)(phone, mixed);
      // Outcomes stand in the order of `mixed`. An envelope answered with "retry" hasn't been read
      // and would be lost if it weren't put back.
      phone.waiting.push(...mixed.filter((_, i) => outcomes[i] === "retry"));
    }
    // Forgets what is remembered in memory, as a restart does, so that duplicates have to be
    // recognised by the database.
    if (random() < 0.3) resetEnvelopeDedupe();
  }
  for (const phone of [a, b]) {
    while (phone.waiting.length > 0) {
      const rest = phone.waiting.splice(0);
      const outcomes = await receive(phone, rest);
      phone.waiting = rest.filter((_, i) => outcomes[i] === "retry");
      // A message that is too far ahead is read after a while even if those before it are missing.
      // Without moving the clock this loop could go round on the same "retry".
      if (phone.waiting.length > 0) await vi.advanceTimersByTimeAsync(10_000);
    }
  }
  // Sorted, for the order isn't tested here. A text that is missing or stored twice still makes
  // the lists differ.
  expect((await texts(b, a)).sort()).toEqual(sent[0].sort());
  expect((await texts(a, b)).sort()).toEqual(sent[1].sort());
});

describe("an envelope that comes again", () => {
  it("is known, before and after a restart, and by another way", async () => {
    await send(a, b, "once");
    const [envelope] = b.waiting;
    const twice = b.waiting.splice(0).flatMap((one) => [one, one]);
    expect(await receive(b, twice)).toEqual(["persisted", "persisted"]);
    resetEnvelopeDedupe();
    await send(a, b, "once");
    expect(await receive(b)).toEqual(["persisted"]);
    // The relay gives it another id and time: it was read, and nobody is asked for it.
    const again = { ...(envelope as WireEnvelope), id: "other", createdAt: relay.time + 1 };
    // The nonce is unchanged, and `namesOf` looks a message up by that as well as by its id.
    expect(await receive(b, [again])).toEqual(["persisted"]);
    const asked = (await db.loadOutboxJobs()).filter(({ jobId }) => jobId.startsWith("ask"));
    expect(asked).toEqual([]);
    expect(await texts(b, a)).toEqual(["once"]);
    await talk();
  });

  it("leaves nothing behind when the phone is killed before it is noted", async () => {
    await send(a, b, "killed");
    await use(b);
    // Makes the write that notes the envelope fail, after the text may have been written. Both
    // have to be in one transaction, or the text would stay and the repeat would be taken for new.
    await db.withDb((connection) =>
      connection.execute(
        `CREATE TEMP TRIGGER killed BEFORE INSERT ON handled_envelopes
         BEGIN SELECT RAISE(ABORT, 'killed'); END`,
      ),
    );
    await expect(take(b, b.waiting[0] as WireEnvelope)).rejects.toThrow("killed");
    await db.withDb((connection) => connection.execute("DROP TRIGGER killed"));
    expect(await texts(b, a)).toEqual([]);
    expect(await receive(b)).toEqual(["persisted"]);
    expect(await texts(b, a)).toEqual(["killed"]);
    await talk();
  });
});

describe("a message far ahead of the others", () => {
  beforeEach(async () => {
    await talk();
    // "m54" has 54 unread messages before it, more than may be skipped at once.
    for (let i = 0; i < 55; i++) await send(a, b, `m${i}`);
  });

  it("waits for them", async () => {
    const last = b.waiting.splice(-1);
    expect(await receive(b, last)).toEqual(["retry"]);
    await receive(b);
    // One text of the talk and all 55 of these: "m54" is read once the others are there, before it
    // is handed over again below.
    await vi.waitFor(async () => expect(await texts(b, a)).toHaveLength(56));
    expect(await receive(b, last)).toEqual(["persisted"]);
  });

  it("is read when they don't come", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    expect(await receive(b, b.waiting.splice(-1))).toEqual(["retry"]);
    await vi.advanceTimersByTimeAsync(10_000);
    await vi.waitFor(async () => expect(await texts(b, a)).toContain("m54"));
    // The skipped ones aren't lost by reading ahead: their keys are kept, so none has to wait when
    // they come after all.
    expect(await receive(b)).not.toContain("retry");
  });
});

describe("a session that one side has lost", () => {
  it("is opened anew at once, and only once, and works again", async () => {
    await talk();
    await use(b);
    // Empties the outbox of what the first talk has left there, so that the envelopes counted
    // further down are those of the recovery alone.
    await flushOutbox(b.identity);
    await receive(a);
    await use(b);
    const peerId = a.identity.orvelId;
    const backup = String(await db.loadRatchetSession(peerId));
    await talk();
    await use(b);
    await db.deleteAllSessions(peerId);
    // Puts back the state from before the second talk. `b` has a session again, but an older one
    // than `a` writes in.
    await db.saveRatchetSession(peerId, backup);

    const { length } = a.preKeys.oneTimePreKeys;
    await send(a, b, "unreadable");
    await send(a, b, "another one");
    const mail = [...b.waiting];
    expect(await receive(b)).toEqual(["dropped", "dropped"]);
    await flushOutbox(b.identity);
    await expect(receive(b, mail)).rejects.toThrow("once more"); // nobody is asked again so soon
    await flushOutbox(b.identity);
    expect(a.waiting).toHaveLength(1);
    // Just one prekey of `a` is used up, so two unreadable texts and their repetition have opened
    // a single session.
    expect(a.preKeys.oneTimePreKeys).toHaveLength(length - 1);

    expect(await receive(a)).toEqual(["persisted"]);
    await talk();
    await send(a, b, "unreadable"); // once more, under the same id
    expect(await receive(b)).toEqual(["persisted"]);
    expect(await texts(b, a)).toContain("unreadable");
  });

  it("has its request name the first message that was lost, whichever came first", async () => {
    await talk();
    await use(b);
    await db.deleteAllSessions(a.identity.orvelId);
    for (const text of ["one", "two", "three"]) await send(a, b, text);
    const [one, two, three] = b.waiting.splice(0) as [WireEnvelope, WireEnvelope, WireEnvelope];
    // "two" is the first to cause a request, and "one", sent before it, comes next. The waiting
    // request has to be moved back to the time of "one", and "three" mustn't move it forward.
    expect(await receive(b, [two, one, three])).toEqual(Array(3).fill("dropped"));
    const requests = (await db.loadOutboxJobs()).filter(({ jobId }) => jobId.startsWith("ask "));
    const since = requests.map(({ payload }) => inOwnTime(JSON.parse(payload).missedSince));
    expect(since).toEqual([one.createdAt]);
  });

  it("is opened with other keys when those it was made for are gone", async () => {
    await send(a, b, "lost");
    await use(b);
    await db.clearPrekeySecrets(); // another phone, with the same identity
    b.preKeys = await ensureDevicePreKeys(b.identity);
    expect(await receive(b)).toEqual(["dropped"]);
    await flushOutbox(b.identity);
    expect(await receive(a)).toEqual(["persisted"]);
    await talk();
    // "lost" was made for keys that are gone and isn't among the texts. The one text shows that
    // the talk went through in the new session.
    expect(await texts(b, a)).toEqual([expect.stringContaining("a asks")]);
  });
});

it("whoever has lost the keys that the relay hands out reads answers also when they write on", async () => {
  // These keys are given to the relay without being stored on the phone of `b`, so an opening made
  // with them can't be answered there.
  b.preKeys = generatePreKeys(b.identity, 901, 10, 10, 10);
  await send(a, b, "unreadable");
  expect(await receive(b)).toEqual(["dropped"]);
  // Opens a session while the request is still in the outbox. `a` gets both at once, and whichever
  // session it answers in has to be one that `b` can read.
  await send(b, a, "before the request has left");
  await use(b);
  await flushOutbox(b.identity);
  expect(await receive(a)).toEqual(["persisted", "persisted"]);
  await send(a, b, "answer");
  expect(await receive(b)).toEqual(["persisted"]);
});

it("an older app that asks again and again in a session that it has lost gets no answer there", async () => {
  await talk();
  const ask = (id: string) =>
    sendPayload(b, a, { type: "profile_update", senderName: "", sessionReset: true }, id);
  await ask("once");
  await receive(a);
  await send(a, b, "in a new session");
  // Leaves before `b` has read the text in the new session, so this second request is still
  // written in the old one.
  await ask("twice");
  await db.deleteAllSessions(a.identity.orvelId);
  await receive(a);
  await send(a, b, "in another one");
  expect(await receive(b)).toEqual(["persisted", "persisted"]);
});

it.each([
  ["one by one", receive],
  ["at once", receiveAtOnce],
])("texts that are sent once more stand below the one before them, read %s", async (_, read) => {
  // Taken before the hour passes, so by time alone "two" and "three" would stand above "one".
  // `after` has to put them below it.
  const writtenAt = inRelayTime(relay.time);
  relay.time += 3_600_000; // all have waited for an hour
  await talk();
  for (const text of ["one", "four"]) await send(a, b, text);
  await receive(b);
  // "three" names a text that arrives in the same batch, so its place has to come out right even
  // when both are read at once.
  for (const [text, after] of [
    ["two", "one"],
    ["three", "two"],
  ] as const) {
    const formerPlace = { writtenAt, after };
    await sendPayload(a, b, { type: "direct_msg", text, formerPlace }, text);
  }
  expect(await read(b)).toEqual(["persisted", "persisted"]);
  expect((await texts(b, a)).slice(-4)).toEqual(["one", "two", "three", "four"]);
});

it("a text that is sent once more stays above newer ones when the one before it was sent by hand since", async () => {
  await talk();
  const writtenAt = inRelayTime(relay.time);
  relay.time += 60_000;
  await send(a, b, "three");
  relay.time += 3_600_000;
  await send(a, b, "one"); // it had failed
  await receive(b);
  // "one" is known here with a time an hour later than `writtenAt`, not a day earlier as
  // `afterWrittenAt` says. So `after` doesn't hold, and "two" goes by its own time, a minute
  // before "three".
  const formerPlace = { writtenAt, after: "one", afterWrittenAt: writtenAt - DAY_MS };
  await sendPayload(a, b, { type: "direct_msg", text: "two", formerPlace }, "two");
  await receive(b);
  expect((await texts(b, a)).slice(-3)).toEqual(["two", "three", "one"]);
});
