/*
 * Plays the relay by hand to test how the mailbox connection logs in, retries, changes days and
 * notes which days are emptied. The real socket class is replaced by FakeSocket: tests feed it
 * events with come, read what was sent through it, and count the sockets opened. A fake clock
 * moves timers and days. The login, its timers and the relay's time are module state shared by the
 * tests, so each test ends by disconnecting, and those that shift the relay's time set it back.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  epochFor,
  getLastMailboxConnectEpoch,
  getOwnCurrentMailbox,
  MAILBOX_EPOCH_MS,
  setLastMailboxConnectEpoch,
  verifyMailboxAuth,
} from "@/net/mailboxId";
import { learnRelayTime } from "@/net/relayClock";
import { moveApp } from "@/platform/appState/index.node";
import type { ReceiveOutcome } from "@/types/wire";
import { fromB64, toB64 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { FakeSocket } from "../../test/fakeSocket";
import {
  connectMailboxSocket,
  disconnectMailboxSocket,
  isMailboxAuthed,
  missedDays,
  reconnectDelayMs,
  sendViaMailbox,
  waitForMailboxLogin,
} from "./mailboxSocket";
import { setLoggedIn } from "./relaySocket";

// Vitest hoists this call above the imports, so the factory has to load FakeSocket itself.
vi.mock("@/net/torSocket", async () => ({
  TorSioSocket: (await import("../../test/fakeSocket")).FakeSocket,
}));

const TODAY = 20_000;
/**
 * Half a day from either change of day, so that the minutes advanced in most tests don't cross
 * one.
 */
const NOON = TODAY * MAILBOX_EPOCH_MS + MAILBOX_EPOCH_MS / 2;

beforeEach(() => {
  FakeSocket.opened.length = 0;
  // Only these are faked; other asynchronous work goes on in real time.
  vi.useFakeTimers({ now: NOON, toFake: ["Date", "setTimeout", "clearTimeout"] });
  // The middle of the range cancels the jitter, so the first reconnect comes after exactly 15 s.
  vi.spyOn(Math, "random").mockReturnValue(0.5);
});
afterEach(() => {
  // Comes before the real timers return, so that pending timers are cleared on the clock that set
  // them.
  disconnectMailboxSocket();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const persist = async (): Promise<ReceiveOutcome> => "persisted";

const mailboxIdOf = async (epoch: number) =>
  (await getOwnCurrentMailbox(epoch * MAILBOX_EPOCH_MS)).mailboxIdB64;

// The last column is the number of days bound. 31 is the limit, also for a noted day that lies in
// the future, as that says nothing about what was missed. Day 0 has no day before it.
it.each([
  ["the first login ever", TODAY, null, 1],
  ["a second one on the same day", TODAY, TODAY, 1],
  ["after 5 days away", TODAY, TODAY - 5, 5],
  ["after 40 days away", TODAY, TODAY - 32, 31],
  ["after a day noted by a clock that was ahead", TODAY, TODAY + 9, 31],
  ["on the first of all days", 0, null, 0],
])("%s binds the days before", (_, today, last, count) => {
  const days = missedDays(today, last);
  expect(days).toHaveLength(count);
  // The days run without a gap up to yesterday: for 5 days away, today - 5 to today - 1.
  expect(days).toEqual(days.map((_, i) => today - count + i));
});

it("proves itself for every mailbox that it binds", async () => {
  await setLastMailboxConnectEpoch(TODAY - 32);
  await connectMailboxSocket(persist);
  const { auth } = FakeSocket.newest;
  const binds = auth.binds as { mailboxId: string; mailboxSignPubKey: string }[];
  expect(auth.mailboxId).toBe(await mailboxIdOf(TODAY));
  // Days before are bound newest first, so the oldest comes last.
  expect(binds.at(-1)?.mailboxId).toBe(await mailboxIdOf(TODAY - 31));
  expect(binds).toHaveLength(31);

  const nonce = new Uint8Array(32).fill(7);
  FakeSocket.newest.come("mailbox:challenge", { nonce: toB64(nonce) });
  const answer = FakeSocket.newest.payloadOf("mailbox:auth:response");
  const extraSigs = answer?.extraSigs as { mailboxId: string; sig: string }[];
  // The signatures are matched by position, so they must keep the order of the binds.
  const isProved = binds.map(({ mailboxId, mailboxSignPubKey }, i) => {
    const proof = extraSigs[i];
    const isOwn = proof?.mailboxId === mailboxId;
    return isOwn && verifyMailboxAuth(fromB64(mailboxSignPubKey), nonce, fromB64(proof.sig));
  });
  expect(isProved).toEqual(binds.map(() => true));
});

it("binds the same days again until a login has brought all mail", async () => {
  await setLastMailboxConnectEpoch(TODAY - 5);
  let outcome: ReceiveOutcome = "retry";
  await connectMailboxSocket(async () => outcome);
  const envelope = { id: "late", ciphertext: "AA==" };
  FakeSocket.newest.come("auth:ok");
  FakeSocket.newest.come("envelope:mb", envelope);
  // Past the 60 s after which a login counts as settled. The envelope is still unacknowledged, and
  // that alone keeps the day from being noted.
  await vi.advanceTimersByTimeAsync(61_000);
  expect(FakeSocket.newest.payloadOf("envelope:ack")).toBeUndefined();
  expect(await getLastMailboxConnectEpoch()).toBe(TODAY - 5);

  outcome = "persisted";
  FakeSocket.newest.come("envelope:mb", envelope);
  await vi.advanceTimersByTimeAsync(1);
  expect(FakeSocket.newest.payloadOf("envelope:ack")).toEqual({ id: "late" });
  // The login had settled already, so the acknowledgement of the last waiting envelope notes the
  // day at once.
  expect(await getLastMailboxConnectEpoch()).toBe(TODAY);
});

it("forgets no day, though no login has lasted yet", async () => {
  await connectMailboxSocket(persist);
  disconnectMailboxSocket();
  // Where no day is noted yet, openLogin stores the day before the first login before it dials.
  // The next login therefore reaches back that far, though none has settled.
  await vi.advanceTimersByTimeAsync(5 * MAILBOX_EPOCH_MS);
  await connectMailboxSocket(persist);
  const binds = FakeSocket.newest.auth.binds as { mailboxId: string }[];
  expect(binds.map(({ mailboxId }) => mailboxId)).toContain(await mailboxIdOf(TODAY));
});

it("logs in as the next day's mailbox when the day changes", async () => {
  await connectMailboxSocket(persist);
  FakeSocket.newest.come("auth:ok");
  // One second past midnight, while the rotation is planned for two seconds past it.
  await vi.advanceTimersByTimeAsync(MAILBOX_EPOCH_MS / 2 + 1000);
  FakeSocket.newest.come("connect"); // the lane comes back by itself, still as yesterday's mailbox
  FakeSocket.newest.come("auth:ok");
  // The repeated login has planned the rotation anew, and one second of the delay is left.
  await vi.advanceTimersByTimeAsync(999);
  expect(FakeSocket.opened).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(epochFor(Date.now())).toBe(TODAY + 1);
  expect(FakeSocket.opened.map(({ isClosed }) => isClosed)).toEqual([true, false]);
  const { mailboxId, binds } = FakeSocket.newest.auth;
  expect(mailboxId).toBe(await mailboxIdOf(TODAY + 1));
  // The first login settled long before midnight and noted TODAY, so only that day is left to
  // bind.
  expect(binds).toMatchObject([{ mailboxId: await mailboxIdOf(TODAY) }]);
});

const relaySays = (now: number) =>
  learnRelayTime(JSON.stringify({ error: "stale_signature", now }));

it("logs in for the right day when the relay tells its time in the middle", async () => {
  // Changes the relay's day while openLogin is waiting for the store. It compares the day again
  // before it dials and starts over, so no socket is opened for the wrong day.
  vi.spyOn(ss, "get").mockImplementationOnce(async () => {
    relaySays(NOON + 2 * MAILBOX_EPOCH_MS);
    return null;
  });
  await connectMailboxSocket(persist);
  expect(FakeSocket.opened).toHaveLength(1);
  expect(FakeSocket.newest.auth.mailboxId).toBe(await mailboxIdOf(TODAY + 2));
  relaySays(Date.now());
});

it("forgets no day while the relay lies about the time", async () => {
  await setLastMailboxConnectEpoch(TODAY - 5);
  relaySays(NOON + 20 * MAILBOX_EPOCH_MS);
  await connectMailboxSocket(persist);
  FakeSocket.newest.come("auth:ok");
  // The login settles, but the relay's day is 20 away from the phone's. visitedUntil gives null
  // beyond a difference of one, and TODAY - 5 stays noted.
  await vi.advanceTimersByTimeAsync(61_000);
  relaySays(Date.now());
  // The corrected time makes the open login one of another day, which is replaced without waiting
  // for a timer.
  await vi.waitFor(() => expect(FakeSocket.opened).toHaveLength(2));
  const binds = FakeSocket.newest.auth.binds as { mailboxId: string }[];
  expect(binds.map(({ mailboxId }) => mailboxId)).toContain(await mailboxIdOf(TODAY - 5));
  expect(binds).toHaveLength(5);
});

it("notices after a sleep that the day has changed", async () => {
  await connectMailboxSocket(persist);
  FakeSocket.newest.come("auth:ok");
  const wake = async () => {
    moveApp("background");
    moveApp("active");
    await vi.advanceTimersByTimeAsync(0);
    return FakeSocket.opened.length;
  };
  // A login of the right day survives the wake-up.
  expect(await wake()).toBe(1);
  // Moves the date without firing timers, so the planned rotation doesn't run and only the wake-up
  // can notice the new day.
  vi.setSystemTime(NOON + MAILBOX_EPOCH_MS); // the timers have stood still
  expect(await wake()).toBe(2);
  expect(FakeSocket.newest.auth.mailboxId).toBe(await mailboxIdOf(TODAY + 1));

  FakeSocket.newest.come("auth:ok");
  vi.setSystemTime(NOON + 2 * MAILBOX_EPOCH_MS);
  await connectMailboxSocket(persist); // as whatever wakes the app in the background does
  expect(FakeSocket.newest.auth.mailboxId).toBe(await mailboxIdOf(TODAY + 2));
});

it("waits longer after each failed login", async () => {
  // 15 s doubles with each attempt; the sixth would be 480 s and is capped at 300.
  expect([0, 1, 2, 3, 4, 5, 9].map((n) => reconnectDelayMs(n, 0.5) / 1000)).toEqual([
    15, 30, 60, 120, 240, 300, 300,
  ]);
  // The jitter is 20 percent either way: 15 s less or plus 3 s.
  expect([0, 1].map((random) => reconnectDelayMs(0, random))).toEqual([12_000, 18_000]);

  await connectMailboxSocket(persist);
  for (const delayMs of [15_000, 30_000, 60_000]) {
    const { length } = FakeSocket.opened;
    FakeSocket.newest.come("disconnect");
    await vi.advanceTimersByTimeAsync(delayMs - 1);
    expect(FakeSocket.opened).toHaveLength(length);
    await vi.advanceTimersByTimeAsync(1);
    expect(FakeSocket.opened).toHaveLength(length + 1);
  }
  // A login sets the count of attempts back to zero, so the next wait is 15 s again and not 120.
  FakeSocket.newest.come("auth:ok");
  FakeSocket.newest.come("disconnect");
  await vi.advanceTimersByTimeAsync(15_000);
  expect(FakeSocket.opened).toHaveLength(5);
});

it("is waited for each time that the identity logs in, but not for long", async () => {
  await connectMailboxSocket(persist);
  FakeSocket.newest.come("auth:ok");
  FakeSocket.newest.come("disconnect");
  await vi.advanceTimersByTimeAsync(600_000); // without a network
  // The identity's login starts the 30 s of patience afresh; those that began with the lost
  // connection ran out long ago.
  setLoggedIn(true);
  const ended = vi.fn();
  void waitForMailboxLogin().then(ended);
  await vi.advanceTimersByTimeAsync(29_000);
  expect(ended).not.toHaveBeenCalled();
  FakeSocket.newest.come("auth:ok");
  await vi.advanceTimersByTimeAsync(0);
  expect(ended).toHaveBeenCalledTimes(1);

  FakeSocket.newest.come("disconnect");
  setLoggedIn(true);
  // Without a correction, the remaining wait would grow by a whole day. The start is pulled back
  // to the present time, so 30 s are still enough.
  vi.setSystemTime(Date.now() - MAILBOX_EPOCH_MS); // somebody puts the clock back
  void waitForMailboxLogin().then(ended);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(ended).toHaveBeenCalledTimes(2);
  // The patience is used up, so this resolves at once; if it waited, the test would hang, since
  // nothing advances the clock any more.
  await waitForMailboxLogin();
});

it("is waited for anew where the identity logs in meanwhile", async () => {
  await connectMailboxSocket(persist);
  FakeSocket.newest.come("auth:ok");
  FakeSocket.newest.come("disconnect");
  const ended = vi.fn();
  void waitForMailboxLogin(5_000).then(ended);
  await vi.advanceTimersByTimeAsync(4_000);
  setLoggedIn(true);
  // The first wait ends at 5 s. The identity logged in at 4 s, so a second one runs until 9 s, and
  // at 8 s the caller is still waiting.
  await vi.advanceTimersByTimeAsync(4_000);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(ended).toHaveBeenCalled();
});

it("replaces a connection that never logs in, and none that isn't wanted", async () => {
  await connectMailboxSocket(persist);
  expect(await connectMailboxSocket(persist)).toBe(FakeSocket.newest);
  // The login gets 60 s, then the first reconnect delay of 15 s follows.
  await vi.advanceTimersByTimeAsync(60_000 + 15_000);
  expect(FakeSocket.opened).toHaveLength(2);

  const late = connectMailboxSocket(persist);
  disconnectMailboxSocket();
  await late;
  // Disconnecting has removed the handler, without which no reconnect is made, however much time
  // passes.
  await vi.advanceTimersByTimeAsync(MAILBOX_EPOCH_MS);
  expect(FakeSocket.opened.map(({ isClosed }) => isClosed)).toEqual([true, true]);
});

it("gives up after one proof of work", async () => {
  await connectMailboxSocket(persist);
  const envelope = { id: "1", to: "box", ciphertext: "", nonce: "" };
  expect(await sendViaMailbox(envelope)).toBeNull();
  FakeSocket.newest.come("auth:ok");
  expect(isMailboxAuthed()).toBe(true);

  const puzzle = { ok: false, error: "pow_required", challenge: "c", difficulty: 0 };
  FakeSocket.newest.acknowledge = () => puzzle;
  expect(await sendViaMailbox(envelope)).toEqual(puzzle);
  // The first try goes without work and the second with it. The relay's repeated demand is then
  // handed back as the answer, not worked on again.
  expect(FakeSocket.newest.sent.map(({ payload }) => "pow" in payload)).toEqual([false, true]);

  FakeSocket.newest.acknowledge = () => undefined;
  const unanswered = sendViaMailbox(envelope);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await unanswered).toBeNull();
});

it("waits once for a connection that is dead and doesn't know it, and replaces it", async () => {
  await connectMailboxSocket(persist);
  const dead = FakeSocket.newest;
  dead.come("auth:ok");
  dead.acknowledge = () => undefined;
  const envelopes = ["1", "2"].map((id) => ({ id, to: "box", ciphertext: "", nonce: "" }));
  const unanswered = Promise.all(envelopes.map(sendViaMailbox));
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await unanswered).toEqual([null, null]);
  // Both sends fail on the same socket, but only the first replaces it: the second finds that the
  // login is no longer its own. So there are two sockets and not three.
  expect([dead.isClosed, FakeSocket.opened.length]).toEqual([true, 2]);
  // The new socket hasn't logged in, so this gives null without any time passing.
  expect(await sendViaMailbox({ id: "3", to: "box", ciphertext: "", nonce: "" })).toBeNull();
});
