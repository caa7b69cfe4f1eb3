import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import * as db from "@/db/local";
import { inOwnTime, inRelayTime } from "@/net/relayClock";
import { findContact, useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { DAY_MS } from "@/utils/durations";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  receiveAtOnce,
  relay,
  sendPayload,
  startFakeRelay,
  texts,
  use,
} from "../../../test/people";
import { introduceTo } from "../profile/broadcast";
import { setLoggedIn } from "../relaySocket";
import { withSessionLock } from "../sessions/lock";
import "./textGaps";

const mailbox = vi.hoisted(() => ({ isOpen: true, logins: new Set<() => void>() }));
vi.mock("../mailboxSocket", async (original) => ({
  ...(await original<typeof import("../mailboxSocket")>()),
  isMailboxAuthed: () => mailbox.isOpen,
  onMailboxLogin: (listener: () => void) => void mailbox.logins.add(listener),
}));

const SECOND_MS = 1_000;
const MINUTE_MS = 60 * SECOND_MS;

let own: Person;
let peer: Person;

beforeEach(async () => {
  startFakeRelay();
  own = await newPerson();
  peer = await newPerson();
  await introduce(own, peer);
  await introduce(peer, own);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], shouldAdvanceTime: true });
  await write("first");
  await write("second", "first");
  await receive(own);
});
afterEach(() => void vi.useRealTimers());

/** Its id is its text. */
const write = async (text: string, after?: string, more = {}): Promise<void> => {
  setLoggedIn(true);
  await sendPayload(peer, own, { type: "direct_msg", text, after, ...more }, text);
};

const sentAt = async (id: string): Promise<number | undefined> =>
  (await db.getMessage(id))?.createdAt;

/** For how far back texts are asked for once that time has passed. The requests leave. */
async function requestsAfter(ms: number): Promise<number[]> {
  await use(own);
  setLoggedIn(false);
  await vi.advanceTimersByTimeAsync(ms);
  await withSessionLock(peer.identity.orvelId, async () => {});
  const jobs = (await db.loadOutboxJobs()).filter(({ jobId }) => /^(gaps|ask) /.test(jobId));
  for (const { jobId } of jobs) await db.deleteOutboxJob(jobId);
  return jobs.map(({ payload }) => inOwnTime(JSON.parse(payload).missedSince));
}

const reading = [
  ["one by one", receive],
  ["at once", receiveAtOnce],
] as const;

describe.each(reading)("a text that a later one names, read %s", (_, read) => {
  it("is asked for once its writer is silent: three times, a minute apart", async () => {
    for (const [text, after] of [
      ["third", "second"],
      ["fifth", "fourth"],
      ["sixth", "fifth"],
    ] as const)
      await write(text, after);
    await read(own);
    expect(await requestsAfter(9 * SECOND_MS)).toEqual([]);
    await write("seventh", "sixth");
    await read(own);
    expect(await requestsAfter(9 * SECOND_MS)).toEqual([]);
    const since = [await sentAt("third")];
    expect(await requestsAfter(SECOND_MS)).toEqual(since);
    expect(await requestsAfter(59 * SECOND_MS)).toEqual([]);
    expect(await requestsAfter(SECOND_MS)).toEqual(since);
    expect(await requestsAfter(MINUTE_MS)).toEqual(since);
    await write("eighth", "fourth");
    await read(own);
    expect(await requestsAfter(10 * MINUTE_MS)).toEqual([]);
  });

  it("isn't asked for when it was here, or comes by itself", async () => {
    await write("third", "second");
    await write("fifth", "fourth");
    await write("fourth", "third");
    const fourth = own.waiting.pop();
    await read(own);
    await read(own, fourth ? [fourth] : []);
    expect(await requestsAfter(10 * MINUTE_MS)).toEqual([]);
    await db.deleteContactMessages(peer.identity.orvelId);
    await write("sixth", "fifth");
    await read(own);
    expect(await requestsAfter(10 * MINUTE_MS)).toEqual([]);
    expect(await texts(own, peer)).toEqual(["sixth"]);
  });
});

it("a text is found under the id that it got here, since another one had its own", async () => {
  await use(own);
  const other = { chatId: "other", direction: "out", body: "", createdAt: 1 } as const;
  await db.saveMessage({ ...other, id: "taken" });
  await write("taken", "second");
  await receive(own);
  await db.withDb((connection) => connection.execute("DELETE FROM handled_envelopes")); // a backup
  await write("third", "taken");
  await receive(own);
  expect(await requestsAfter(10 * MINUTE_MS)).toEqual([]);
});

it("what was to be asked for while the mailbox was out of reach is asked for after the login", async () => {
  mailbox.isOpen = false;
  await write("fourth", "third");
  await receive(own);
  expect(await requestsAfter(10 * MINUTE_MS)).toEqual([]);
  mailbox.isOpen = true;
  // The app has asked before it ended.
  await db.withDb((connection) =>
    connection.run("UPDATE text_gaps SET asked_at = ?", [inRelayTime(Date.now())]),
  );
  useIdentity.setState({ identity: own.identity });
  for (const login of mailbox.logins) login();
  await db.countOutboxJobs(); // after what the login looks for
  expect(await requestsAfter(59 * SECOND_MS)).toEqual([]);
  expect(await requestsAfter(SECOND_MS)).toEqual([await sentAt("second")]);
});

it("a request that can't leave uses up no other one", async () => {
  await write("fourth", "third");
  await receive(own);
  setLoggedIn(false);
  await vi.advanceTimersByTimeAsync(10 * MINUTE_MS);
  expect(await requestsAfter(0)).toHaveLength(1);
  const left = "SELECT requests_left AS number FROM text_gaps";
  expect(await db.withDb((connection) => connection.all(left))).toEqual([{ number: 2 }]);
});

it("one that is named by a text which comes again is asked for from before that one's place", async () => {
  relay.time += 10;
  await write("fifth", "second");
  await receive(own);
  const since = await sentAt("second");
  const formerPlace = { writtenAt: inRelayTime(Number(since) + 5), after: "third" };
  setLoggedIn(true);
  const again = { type: "direct_msg", text: "fourth", after: "third", formerPlace };
  await sendPayload(peer, own, again, "fourth");
  await receive(own);
  expect(await requestsAfter(10 * SECOND_MS)).toEqual([since]);
});

it("for a text of a quiet group nobody repeats what was written elsewhere for weeks", async () => {
  const now = Date.now();
  const [ownId, peerId] = [own.identity.orvelId, peer.identity.orvelId];
  const ago = (days: number) => now - days * DAY_MS;
  for (const person of [own, peer]) {
    await use(person);
    await db.saveGroup({
      id: "group_quiet",
      name: "Quiet",
      members: [ownId, peerId],
      createdAt: 1,
    });
    await db.withDb((connection) => connection.run("UPDATE group_members SET known_since = 1"));
  }
  const sent = { direction: "out", body: "", deliveryStatus: "sent" } as const;
  for (const [id, chatId, days] of [
    ["old", ownId, 3],
    ["new", ownId, 0.5],
    ["missing", "group_quiet", 2],
  ] as const)
    await db.saveMessage({ ...sent, id, chatId, createdAt: ago(days) });

  await use(own);
  const last = {
    id: "last",
    chatId: "group_quiet",
    senderId: peerId,
    direction: "in",
    body: "",
  } as const;
  await db.insertReceivedMessage({ ...last, createdAt: ago(4) });
  const named = { chatId: "group_quiet", names: ["missing"], sentAt: now };
  await db.saveReceipt({ senderId: peerId, missingTexts: [named] });
  useIdentity.setState({ identity: own.identity });
  setLoggedIn(false);
  for (const login of mailbox.logins) login();
  await db.countOutboxJobs(); // after what the login looks for
  await vi.advanceTimersByTimeAsync(10 * SECOND_MS);
  await withSessionLock(peerId, async () => {});
  const request = (await db.loadOutboxJobs()).find(({ jobId }) => jobId.startsWith("gaps "));
  setLoggedIn(true);
  await sendPayload(own, peer, JSON.parse(request?.payload ?? ""), "request");
  await receive(peer);
  const repeated = (await db.loadOutboxJobs()).map(({ bubbleId }) => bubbleId);
  expect(repeated).toEqual(expect.arrayContaining(["new", "missing"]));
  expect(repeated).not.toContain("old");
});

it("what somebody wrote while blocked stays away, and what is lost after that doesn't", async () => {
  const { setBlocked } = useContacts.getState();
  const { orvelId } = peer.identity;
  await write("lost-before", "second");
  await write("fourth", "lost-before");
  own.waiting.shift();
  await receive(own);
  await setBlocked(orvelId, true);
  await write("while-blocked", "fourth");
  own.waiting.pop(); // the phone was off, and relays keep mail for a month
  await use(own);
  await db.withDb((connection) =>
    connection.run("INSERT INTO group_members VALUES ('group', ?, 0)", [orvelId]),
  );
  const inGroup = { chatId: "group", names: ["missing"], sentAt: Date.now() };
  await db.saveReceipt({ senderId: orvelId, missingTexts: [inGroup] });
  expect(await requestsAfter(10 * MINUTE_MS)).toEqual([]);
  await setBlocked(orvelId, false);
  const unblockedAt = Date.now();
  await vi.advanceTimersByTimeAsync(SECOND_MS);
  const write2 = async (text: string, after: string) => {
    await write(text, after);
    own.waiting = own.waiting.map((one) => ({ ...one, createdAt: Date.now() }));
  };
  await write2("back-again", "while-blocked");
  await receive(own);
  expect(await requestsAfter(10 * MINUTE_MS)).toEqual([]);
  await write2("sixth", "fifth");
  await receive(own);
  // The writer goes back by five minutes.
  const [since = 0] = await requestsAfter(10 * SECOND_MS);
  expect(since - 5 * MINUTE_MS).toBeGreaterThanOrEqual(unblockedAt);
});

it("a stranger is asked once accepted", async () => {
  await use(own);
  const { orvelId } = peer.identity;
  await useContacts.getState().changeContact(orvelId, () => ({ pending: true }));
  await write("fourth", "third");
  await receive(own);
  expect(await requestsAfter(10 * MINUTE_MS)).toEqual([]);
  await useContacts.getState().acceptContact(orvelId);
  await write("fifth", "fourth");
  await write("seventh", "sixth");
  await receive(own);
  expect(await requestsAfter(10 * SECOND_MS)).toEqual([await sentAt("second")]);
});

it("somebody who makes up texts gets one request a minute, and little room", async () => {
  const requests: number[] = [];
  for (let i = 0; i < 60; i++) {
    await write(`text-${i}`, `none-${i}`);
    await receive(own);
    requests.push(...(await requestsAfter(12 * SECOND_MS)));
  }
  expect(requests).toHaveLength(12);
  const rows = await db.withDb((connection) => connection.all("SELECT * FROM text_gaps"));
  expect(rows).toHaveLength(50);
});

it.each([
  ["known to read them", ["inner-ids"]],
  ["of whom nothing is known", []],
])("a text to somebody %s shows once though the relay changes its id", async (_, caps) => {
  await use(peer);
  await useContacts.getState().updateContactCaps(own.identity.orvelId, caps);
  await write("pay", "second");
  own.waiting = own.waiting.map((one) => ({ ...one, id: "renamed" }));
  await write("third", "pay");
  await receive(own);
  expect(await requestsAfter(11 * SECOND_MS)).toEqual([]);
  const formerPlace = { writtenAt: inRelayTime(Date.now()) - MINUTE_MS, after: "second" };
  await write("pay", "second", { formerPlace });
  await receive(own);
  expect(await texts(own, peer)).toEqual(["first", "second", "pay", "third"]);
});

it("what has expired on its way makes this phone tell nobody which texts are still here", async () => {
  await write("probe", "made-up", { expiresAt: 1 });
  await receive(own);
  expect(await texts(own, peer)).toEqual(["first", "second"]);
  expect(await requestsAfter(70 * SECOND_MS)).toEqual([]);
});

it("who has lost the phone since, and the requests with it, is asked once more", async () => {
  await write("fourth", "third");
  await receive(own);
  for (let left = 3; left > 0; left--) {
    expect(await requestsAfter(MINUTE_MS)).toHaveLength(1);
  }
  const request = { type: "profile_update", missedSince: inRelayTime(Date.now() - MINUTE_MS) };
  setLoggedIn(true);
  await sendPayload(peer, own, request, "request");
  await receive(own);
  expect(await requestsAfter(10 * MINUTE_MS)).toHaveLength(1);
});

it("of many that are missing the first one is asked for, too", async () => {
  for (let i = 0; i < 60; i++) await write(`text-${i}`, `lost-${i}`);
  await receiveAtOnce(own);
  expect(await requestsAfter(10 * SECOND_MS)).toEqual([await sentAt("second")]);
});

it("what a relay has lost of a stranger's is asked for once they are accepted", async () => {
  const { orvelId } = peer.identity;
  await use(own);
  await useContacts.getState().changeContact(orvelId, () => ({ pending: true }));
  await write("third", "lost");
  await receive(own);
  expect(await requestsAfter(10 * SECOND_MS)).toEqual([]);
  await useContacts.getState().acceptContact(orvelId);
  useIdentity.setState({ identity: own.identity });
  introduceTo((await findContact(orvelId)) ?? expect.fail());
  expect(await requestsAfter(10 * SECOND_MS)).toEqual([await sentAt("second")]);
});
