/*
 * Checks which envelopes that can't be read are given up as "dropped" and which are kept as
 * "retry". Each test seals an envelope from `peer` or makes a random one, hands it to `own`
 * through `take` or `receive`, and compares the outcomes while the faked date moves on. The first
 * group covers what the user's key doesn't open, where the other profiles of the phone decide. The
 * second covers what opens but stays unreadable, where a day must pass after it was noted. The
 * stores and the clock are shared state, so they are set up and put back around the tests.
 */
import { randomBytes } from "node:crypto";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { encryptWithRatchet, stripAndPad } from "@/crypto/envelope";
import { sealEnvelope } from "@/crypto/sealedSender";
import { vault } from "@/crypto/vault";
import * as db from "@/db/local";
import { learnRelayTime } from "@/net/relayClock";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { useProfiles } from "@/store/profiles";
import type { ReceiveOutcome, WireEnvelope } from "@/types/wire";
import { DAY_MS } from "@/utils/durations";
import { toB64 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  send,
  startFakeRelay,
  take,
  use,
} from "../../../test/people";
import { getOrCreateSession } from "../sessions";
import { parseReceivedEnvelope } from "./envelope";

let own: Person;
let peer: Person;
let ids = 0;

// Only the date is faked, so it stands still until a test sets it, while real timers go on serving
// `vi.waitFor`.
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  startFakeRelay();
  own = await newPerson();
  peer = await newPerson();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  usePreferences.setState({ duressActive: false });
});

/**
 * `to` is no profile's `orvelId`, so `judgeUnopened` can't drop the envelope early and has to ask
 * the other profiles' keys. The counter keeps the ids distinct within a batch.
 */
const inMailbox = (wire: Pick<WireEnvelope, "ciphertext" | "nonce" | "epk">): WireEnvelope => ({
  id: `envelope ${++ids}`,
  to: "mailbox",
  createdAt: Date.now(),
  ...wire,
});

/**
 * The nonce of 24 bytes and the key of 32 have the lengths that `nacl.box` needs. With other
 * lengths the envelope would be dropped before a key is tried.
 */
const randomEnvelope = (): WireEnvelope => {
  const [ciphertext = "", nonce = "", epk] = [500, 24, 32].map((length) =>
    randomBytes(length).toString("base64"),
  );
  return inMailbox({ ciphertext, nonce, epk });
};

/** `change`: of the message inside. */
async function seal(to: Person, change = {}): Promise<WireEnvelope> {
  // This makes `to` known to `peer`, not the reverse. A test in which the receiver should know the
  // writer has to introduce them itself.
  await introduce(peer, to);
  const { orvelId, publicKey, publicKeyB64 } = to.identity;
  const session = await getOrCreateSession(orvelId, publicKeyB64, peer.identity);
  const { orvelId: from, signingSecretKey } = peer.identity;
  // `change` is laid over the finished ratchet message, so a changed `n` no longer fits the number
  // it was encrypted under.
  const ratchet = { ...encryptWithRatchet(session, "{}"), ...change };
  const payload = toB64(stripAndPad({ v: 2, from, ratchet }));
  return inMailbox(sealEnvelope(publicKey, from, signingSecretKey, payload, Date.now()));
}

describe("what no key of the user's opens", () => {
  let other: Person;

  beforeEach(async () => {
    other = await newPerson();
    for (const person of [other, own]) {
      await use(person);
      await db.saveIdentity(person.identity);
    }
    useIdentity.setState({
      identity: own.identity,
      activeSlotId: own.slot,
      slotsList: [own.slot, other.slot],
    });
  });

  it("is dropped, unless it is for another profile of this phone", async () => {
    const forOther = await seal(other);
    // Counted before receiving, because the other profile's key is unlocked once for the whole
    // batch of three and stays live afterwards: `before + 1`. Duress must bring the count back to
    // `before`.
    const before = vault.liveKeys();
    const unlock = vi.spyOn(vault, "unlock");
    expect(await receive(own, [randomEnvelope(), forOther, randomEnvelope()])).toEqual([
      "dropped",
      "retry",
      "dropped",
    ]);
    expect(unlock).toHaveBeenCalledOnce();
    expect(vault.liveKeys()).toBe(before + 1);
    usePreferences.setState({ duressActive: true });
    await vi.waitFor(() => expect(vault.liveKeys()).toBe(before));
    // The same kind of envelope was dropped above. Under duress the other profiles can't be ruled
    // out, so it stays.
    expect(await take(own, randomEnvelope())).toBe("retry");
  });

  it.each(["slotsList", "profiles"])(
    "stays also for a profile that only %s names",
    async (list) => {
      const { hydrate } = useProfiles.getState();
      const isIn = (name: string) => name === list;
      const { orvelId, createdAt } = other.identity;
      const entry = { slotId: other.slot, orvelId, createdAt, displayName: "", avatarColor: "" };
      const profiles = isIn("profiles") ? [{ ...entry, isActive: false }] : [];
      // `hydrate` does nothing here, so that loading can't replace the list under test. The real
      // one is put back at the end.
      useProfiles.setState({ profiles, hydrate: async () => {} });
      useIdentity.setState({ slotsList: isIn("slotsList") ? [own.slot, other.slot] : [own.slot] });
      const forOther = await seal(other);
      await use(own);
      expect(await take(own, forOther)).toBe("retry");
      useProfiles.setState({ profiles: [], hydrate });
    },
  );

  it("stays while a profile's key can't be had, and while the profiles aren't loaded", async () => {
    await use(own);
    const getItem = vi.spyOn(ss, "get");
    // A key that can't be read is no proof that it doesn't open the envelope, and only a definite
    // `false` from `opensForOthers` drops it.
    getItem.mockRejectedValue(new Error("locked"));
    expect(await take(own, randomEnvelope())).toBe("retry");
    getItem.mockRestore();
    useIdentity.setState({ identity: null, slotsList: ["self"] }); // as after the decoy
    expect(await take(own, randomEnvelope())).toBe("retry");
    useIdentity.setState({ identity: own.identity, slotsList: [own.slot, other.slot] });
    // With the profiles back and the keys readable a random envelope goes, so the two outcomes
    // before came from what was lacking.
    expect(await take(own, randomEnvelope())).toBe("dropped");
  });
});

describe("what opens, but can't be read", () => {
  const afterADay = async (envelope: WireEnvelope): Promise<ReceiveOutcome[]> => {
    const outcomes: ReceiveOutcome[] = [];
    // The steps add up: first seen at 0, then 1 ms short of a day, then exactly `DAY_MS`, which
    // `isOver` already counts as over.
    for (const passedMs of [0, DAY_MS - 1, 1]) {
      vi.setSystemTime(Date.now() + passedMs);
      outcomes.push(...(await receive(own, [envelope])));
    }
    return outcomes;
  };
  const GOES = ["retry", "retry", "dropped"];
  const STAYS = ["retry", "retry", "retry"];

  it("goes a day after it was first seen when nobody knows its writer", async () => {
    expect(await afterADay(await seal(own))).toEqual(GOES);
  });

  it("goes on the relay's own connection, too", async () => {
    const { epk: _, ...box } = randomEnvelope();
    await use(own);
    await useContacts.getState().hydrate();
    expect(await take(own, box)).toBe("retry");
    vi.setSystemTime(Date.now() + DAY_MS);
    expect(await take(own, box)).toBe("dropped");
  });

  it("isn't judged while the relay doesn't tell who a member of a group is", async () => {
    const envelope = await seal(own);
    await use(own);
    const members = [own.identity.orvelId, peer.identity.orvelId];
    await db.saveGroup({ id: "group", name: "Friends", members, createdAt: 1 });
    await expect(take(own, envelope)).rejects.toThrow();
    // Nothing was noted, so the day hasn't begun to run.
    expect(await db.unreadableSince(envelope.nonce)).toBeNull();
  });

  it("stays while the relay's date is later than the phone's", async () => {
    // After the three steps the phone is one day on and `createdAt` still a day ahead, so
    // `judgeUnreadable` returns "retry" before it notes anything.
    const envelope = { ...(await seal(own)), createdAt: Date.now() + 2 * DAY_MS };
    expect(await afterADay(envelope)).toEqual(STAYS);
  });

  it("goes by the right time, whatever date the phone has", async () => {
    const sentAt = Date.now();
    const envelope = await seal(own);
    await use(own);
    // `isOver` takes the earlier of the phone's and the relay's time. In the fourth row the phone
    // is 30 days ahead but the relay's time hasn't moved, so no day has passed. In the last both
    // are a day on.
    for (const [passedMs, wrongMs, outcome] of [
      [0, -30 * DAY_MS, "retry"],
      [0, 30 * DAY_MS, "retry"],
      [0, 0, "retry"],
      [0, 30 * DAY_MS, "retry"],
      [DAY_MS, 0, "dropped"],
    ] as const) {
      const now = sentAt + passedMs;
      vi.setSystemTime(now + wrongMs);
      learnRelayTime(JSON.stringify({ error: "stale_signature", now }));
      const arrived = parseReceivedEnvelope({ ...envelope, createdAt: sentAt });
      // If parsing gave null, that would be compared with the outcome and fail the test.
      expect(arrived && (await take(own, arrived))).toBe(outcome);
    }
  });

  it.each([
    ["stays", false, STAYS],
    ["goes when that is somebody blocked", true, GOES],
  ])("%s while the signing key of its writer isn't known", async (_, isBlocked, outcomes) => {
    const envelope = await seal(own);
    await introduce(own, peer, isBlocked);
    // Without a signing key the contact's later key may still prove the envelope, so it is kept
    // without a date. A blocked contact gets no such wait and falls under the one-day rule.
    await useContacts
      .getState()
      .changeContact(peer.identity.orvelId, () => ({ signingPublicKeyB64: undefined }));
    expect(await afterADay(envelope)).toEqual(outcomes);
  });

  it("goes, also when it pretends to be far ahead of others", async () => {
    await introduce(own, peer);
    await introduce(peer, own);
    await send(peer, own, "hello");
    await receive(own);
    const envelope = await seal(own, { n: 100_000 });
    // `setTimeout` is faked too, so that the ten seconds below can be skipped. `shouldAdvanceTime`
    // keeps other timers running meanwhile.
    vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    expect(await receive(own, [envelope])).toEqual(["retry"]);
    expect(await db.unreadableSince(envelope.nonce)).toBeNull(); // others may come before it
    await vi.advanceTimersByTimeAsync(10_000);
    await vi.waitFor(async () =>
      expect(await db.unreadableSince(envelope.nonce)).toEqual(expect.any(Number)),
    );
    vi.setSystemTime(Date.now() + DAY_MS);
    // Emptied first, so that the job found at the end can only come from the drop.
    for (const { jobId } of await db.loadOutboxJobs()) await db.deleteOutboxJob(jobId);
    expect(await receive(own, [envelope])).toEqual(["dropped"]);
    expect((await db.loadOutboxJobs()).map(({ jobId }) => jobId)).toEqual([
      `ask ${peer.identity.orvelId}`, // it may be a real one, and the relay has refused its repeat
    ]);
  });
});
