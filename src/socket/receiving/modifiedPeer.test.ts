import { afterEach, beforeEach, expect, it, vi } from "vitest";
import * as db from "@/db/local";
import { forgetProfile } from "@/db/perProfile";
import { inOwnTime, inRelayTime } from "@/net/relayClock";
import { useContacts } from "@/store/contacts";
import { DAY_MS } from "@/utils/durations";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  send,
  sendPayload,
  startFakeRelay,
  texts,
  use,
} from "../../../test/people";
import { setLoggedIn } from "../relaySocket";
import { withSessionLock } from "../sessions/lock";
import "./textGaps";

vi.mock("../mailboxSocket", async (original) => ({
  ...(await original<typeof import("../mailboxSocket")>()),
  isMailboxAuthed: () => true,
  onMailboxLogin: () => {},
}));

const SECOND_MS = 1_000;
let own: Person;
let peer: Person;

beforeEach(async () => {
  startFakeRelay();
  const [one, other] = [await newPerson(), await newPerson()];
  [own, peer] = one.identity.orvelId > other.identity.orvelId ? [one, other] : [other, one];
  await introduce(own, peer);
  await introduce(peer, own);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], shouldAdvanceTime: true });
});
afterEach(() => void vi.useRealTimers());

const write = async (text: string, after?: string, more = {}): Promise<void> => {
  setLoggedIn(true);
  await sendPayload(peer, own, { type: "direct_msg", text, after, ...more }, text);
};

async function requestsAfter(ms: number): Promise<number[]> {
  await use(own);
  setLoggedIn(false);
  await vi.advanceTimersByTimeAsync(ms);
  await withSessionLock(peer.identity.orvelId, async () => {});
  const jobs = (await db.loadOutboxJobs()).filter(({ jobId }) => /^(gaps|ask) /.test(jobId));
  for (const { jobId } of jobs) await db.deleteOutboxJob(jobId);
  return jobs.map(({ payload }) => inOwnTime(JSON.parse(payload).missedSince));
}

it("a text shows once though the relay gives its envelope another id", async () => {
  await use(peer);
  await useContacts.getState().updateContactCaps(own.identity.orvelId, ["inner-ids"]);
  await write("first");
  await write("pay", "first");
  own.waiting = own.waiting.map((one, i) => (i === 1 ? { ...one, id: "renamed" } : one));
  await write("third", "pay");
  await receive(own);
  expect(await requestsAfter(11 * SECOND_MS)).toEqual([]);
  const formerPlace = { writtenAt: inRelayTime(Date.now()) - 60_000, after: "first" };
  await write("pay", "first", { formerPlace });
  await receive(own);
  expect(await texts(own, peer)).toEqual(["first", "pay", "third"]);
});

it("what has expired on its way makes this phone tell nobody which texts are still here", async () => {
  await write("first");
  await write("probe", "made-up", { expiresAt: 1 });
  await receive(own);
  expect(await texts(own, peer)).toEqual(["first"]);
  expect(await requestsAfter(70 * SECOND_MS)).toEqual([]);
});

it("a request for another session that comes late doesn't end the one of a new phone", async () => {
  // The relay keeps the request back.
  await send(own, peer, "a1");
  await receive(peer);
  await send(peer, own, "b1");
  await receive(own);
  await use(peer);
  await db.deleteAllSessions(own.identity.orvelId);
  await sendPayload(
    peer,
    own,
    { type: "profile_update", senderName: "", sessionReset: true },
    "ask",
  );
  const kept = own.waiting.splice(0);
  // The phone is lost: a new one begins without any session.
  await use(peer);
  await db.withDb((c) => c.execute("DELETE FROM ratchet_sessions; DELETE FROM former_sessions"));
  await send(peer, own, "new phone");
  await receive(own);
  await send(own, peer, "a2");
  expect(await receive(peer)).toEqual(["persisted"]);
  await send(peer, own, "b2");
  await receive(own);
  await receive(own, kept);
  await send(own, peer, "a3");
  await receive(peer);
  expect(await texts(peer, own)).toEqual(["a1", "a2", "a3"]);
});

it("how often something was repeated today outlasts the end of the app", async () => {
  await use(own);
  for (let i = 0; i < 10; i++) expect(await db.mayRepeat("peer", "text")).toBe(true);
  expect(await db.mayRepeat("peer", "text")).toBe(false);
  forgetProfile(own.slot); // as a new process
  expect(await db.mayRepeat("peer", "text")).toBe(false);
  await vi.advanceTimersByTimeAsync(DAY_MS);
  expect(await db.mayRepeat("peer", "text")).toBe(true);
});
