/*
 * Reads mail while the known difference between this phone's clock and the relay's changes, and
 * checks that timers, gaps and the order of updates still come out right. Two people who know each
 * other write through a fake relay. Where a test needs a certain relay time, deliveredAt puts it
 * on the envelope, and learnRelayTime corrects the clock before the next one is read.
 */
import { expect, test } from "vitest";
import { loadGaps } from "@/db/local";
import { learnRelayTime, recallRelayTime } from "@/net/relayClock";
import { findPeer } from "@/store/contacts";
import type { WireEnvelope } from "@/types/wire";
import { ss } from "@/utils/secureStore";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  receiveAtOnce,
  sendPayload,
  startFakeRelay,
  texts,
  use,
} from "../../../test/people";
import { parseReceivedEnvelope } from "./envelope";

const DAY_MS = 86_400_000;
const HOUR_MS = 3_600_000;

/** What waits for that person, as a relay hands it over that got it at this time. */
function deliveredAt(own: Person, sentAt: number): WireEnvelope {
  // Takes everything out of the queue but uses only the first, so one message may wait per call.
  // Nothing is left to be read again with its real time.
  const [wire] = own.waiting.splice(0);
  const envelope = parseReceivedEnvelope({ ...wire, createdAt: sentAt });
  if (!envelope) throw new Error("none");
  return envelope;
}

test.each([
  ["one by one", receive],
  ["at once", receiveAtOnce],
] as const)(
  "a text with a timer outlives a clock that was corrected while the app was closed, read %s",
  async (how, read) => {
    startFakeRelay();
    const own = await newPerson();
    const peer = await newPerson();
    await introduce(own, peer);
    await introduce(peer, own);
    await sendPayload(peer, own, { type: "direct_msg", text: "hello" }, `hello-${how.length}`);
    await receive(own);
    const expiresAt = Date.now() + DAY_MS;
    await sendPayload(
      peer,
      own,
      { type: "direct_msg", text: "vanishes", expiresAt },
      `vanishes-${how.length}`,
    );
    await use(own);
    // A copy, so that the same envelopes can be handed over again whatever the first reading does
    // to the queue.
    const mail = [...own.waiting];
    await ss.set("orvel.relayClock.v1", String(3 * DAY_MS)); // it was three days behind
    await recallRelayTime();
    // By the stored difference the text expires at one day ahead less three, so two days ago. As
    // long as no relay has told its time, bubbleOf throws instead of dropping it.
    await read(own).catch(() => {});
    learnRelayTime(JSON.stringify({ error: "stale_signature", now: Date.now() }));
    await read(own, mail).catch(() => {}); // what wasn't acknowledged comes again
    expect(await texts(own, peer)).toContain("vanishes");
  },
);

/** The user's phone is an hour behind the real time, and doesn't know it yet. */
async function friendsOfSlowClock() {
  startFakeRelay();
  const own = await newPerson();
  const peer = await newPerson();
  await introduce(own, peer);
  await introduce(peer, own);
  // The relay seems to agree with this phone, so the known difference is zero until a test tells
  // the real time.
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: Date.now() }));
  return { own, peer, real: Date.now() + HOUR_MS };
}

test("a relay that tells its time while mail is being read: the gap begins at the text before it", async () => {
  const { own, peer, real } = await friendsOfSlowClock();
  const at = async (text: string, sentAt: number, after?: string) => {
    await sendPayload(peer, own, { type: "direct_msg", text, after }, text);
    return deliveredAt(own, sentAt);
  };
  await receive(own, [await at("zero", real - 3 * HOUR_MS)]);
  // It names "one" as the text before it, which is never sent, so a gap opens. It is parsed before
  // the correction and read after it.
  const third = await at("two", real, "one");
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: Date.now() + HOUR_MS }));
  await receive(own, [third]);
  const gaps = await loadGaps(peer.identity.orvelId, true);
  // "zero" came three hours before `real`. One hour of mixed-up clocks would give -4 or -2, and no
  // gap at all a number far below.
  expect(Math.round(((gaps?.since ?? 0) - real) / HOUR_MS)).toBe(-3);
});

test("a relay that tells its time between two updates of a profile: the later one counts", async () => {
  const { own, peer, real } = await friendsOfSlowClock();
  const tell = async (senderName: string, sentAt: number) => {
    await sendPayload(peer, own, { type: "profile_update", senderName }, senderName);
    await receive(own, [deliveredAt(own, sentAt)]);
    return (await findPeer(peer.identity.orvelId))?.name;
  };
  await tell("Anna", real);
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: real }));
  // By this phone's clock at each reading, Anna would be at `real` and Anne at `real` + 1 s - 1 h,
  // almost an hour earlier. Only the relay's times keep them in order.
  expect(await tell("Anne", real + 1_000)).toBe("Anne");
});
