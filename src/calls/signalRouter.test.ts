/*
 * Sends signals both ways through the router, with a fake socket and, where waiting matters, a
 * fake clock. Incoming ones reach a handler only with a well-formed call ID and before they
 * expire. Outgoing ones queue by recipient, and `setLoggedIn` decides when that queue can move.
 * The router's maps outlive a single test, which is why call IDs differ between tests.
 */
import { afterEach, expect, test, vi } from "vitest";
import { setLoggedIn } from "@/socket/relaySocket";
import { FakeSocket } from "../../test/fakeSocket";
import { noteEnded } from "./oneToOne/current";
import {
  CALL_SIGNAL_EVENTS,
  type CallSignalEvent,
  callSignalWakeHint,
  dispatchSealedCallSignal,
  onCallSignal,
  routeCallSignal,
} from "./signalRouter";

afterEach(() => {
  setLoggedIn(false);
  vi.useRealTimers();
});

const idOf = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;

test("a signal counts only as long as it can be taken", async () => {
  const hangUp = vi.fn();
  onCallSignal(new FakeSocket("", {}).asSocket(), "call:hangup:v2", hangUp);
  const dispatch = (callId: string, expiresAt: number | null) =>
    dispatchSealedCallSignal(
      "ben",
      JSON.stringify({ event: "call:hangup:v2", msg: { callId } }),
      expiresAt,
    );
  await dispatch(idOf(1), Date.now() - 1);
  await dispatch(idOf(2), Date.now() + 60_000);
  // Null stands for no expiry, so the time isn't checked at all.
  await dispatch(idOf(3), null);
  expect(hangUp.mock.calls).toEqual([
    [{ callId: idOf(2) }, "ben"],
    [{ callId: idOf(3) }, "ben"],
  ]);
});

test("a signal of a call whose ID has another length is dropped, on both ways", async () => {
  const socket = new FakeSocket("", {});
  const take = vi.fn();
  for (const event of CALL_SIGNAL_EVENTS) {
    onCallSignal(socket.asSocket(), event, take);
    // Too long, empty and missing: none matches the 36 characters that `CALL_ID` asks for.
    for (const callId of ["a".repeat(1_000), "", undefined]) {
      socket.come(event, { callId });
      await dispatchSealedCallSignal("ben", JSON.stringify({ event, msg: { callId } }), null);
    }
  }
  expect(take).not.toHaveBeenCalled();
});

test("a signal that has no way is tried each second for half a minute, and fails only a few times", async () => {
  vi.useFakeTimers();
  const socket = new FakeSocket("", {}).asSocket();
  const send = (emit: () => void) =>
    routeCallSignal(socket, "call:hangup:v2", "ben", { callId: idOf(1) }, emit);
  const lost = vi.fn();
  send(lost);
  // The wait for a login ends 30 seconds after the signal was given, so at 31 it has been dropped
  // and the login finds nothing to send.
  await vi.advanceTimersByTimeAsync(31_000);
  setLoggedIn(true);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(lost).not.toHaveBeenCalled();

  const refused = vi.fn(() => {
    throw new Error("refused");
  });
  setLoggedIn(false);
  const order: number[] = [];
  send(refused);
  send(() => order.push(1));
  send(() => order.push(2));
  await vi.advanceTimersByTimeAsync(10_000);
  setLoggedIn(true);
  // Tries come at 10, 11, 12, 13 and 14 seconds. The fifth failure gives the signal up, and only
  // then do the two behind it leave, in their order.
  await vi.advanceTimersByTimeAsync(15_000);
  expect([refused.mock.calls.length, order]).toEqual([5, [1, 2]]);
});

test("a call that ends before its invite has left doesn't ring any more", async () => {
  vi.useFakeTimers();
  const socket = new FakeSocket("", {});
  const send = (event: CallSignalEvent) =>
    routeCallSignal(socket.asSocket(), event, "ben", { callId: idOf(2) });
  send("call:invite:v2");
  send("call:ice:v2");
  await vi.advanceTimersByTimeAsync(2_000);
  // From here on the invite and the ICE signal are outdated: their attempts end without sending,
  // which counts as success and lets the hang-up follow at once.
  noteEnded(idOf(2));
  send("call:hangup:v2");
  await vi.advanceTimersByTimeAsync(100);
  setLoggedIn(true);
  await vi.advanceTimersByTimeAsync(0); // what waits for the connection asks for it by no clock
  expect(socket.sent.map(({ event }) => event)).toEqual(["call:hangup:v2"]);
});

test("what was refused before doesn't keep a signal from waiting for the connection", async () => {
  vi.useFakeTimers();
  const socket = new FakeSocket("", {});
  const refuse = vi.fn(() => {
    throw new Error("refused");
  });
  const send = (emit?: () => void) =>
    routeCallSignal(socket.asSocket(), "call:answer:v2", "ben", { callId: idOf(3) }, emit);
  send(refuse);
  setLoggedIn(true);
  await vi.advanceTimersByTimeAsync(10_000);
  // The count for this recipient stays at five, as only a success clears it.
  expect(refuse).toHaveBeenCalledTimes(5);
  setLoggedIn(false);
  // Being offline is checked before any attempt and adds no failure, so the old count can't end
  // this wait.
  send();
  await vi.advanceTimersByTimeAsync(5_000);
  setLoggedIn(true);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(socket.sent).toHaveLength(1);
});

test("a group's call wakes a phone once a minute, whatever becomes of the clock", () => {
  vi.useFakeTimers({ now: 1_700_000_000_000 });
  const hintAfter = (ms: number) => {
    vi.setSystemTime(Date.now() + ms);
    return callSignalWakeHint("group_call:channel", "ben", { callId: idOf(4) });
  };
  // A silent result doesn't renew the remembered time: 59 + 1 seconds after the first wake it is
  // "call" again. An hour backwards counts as an hour's distance, so that wakes too.
  expect([0, 59_000, 1_000, -3_600_000, 59_000].map(hintAfter)).toEqual([
    "call",
    "silent",
    "call",
    "call",
    "silent",
  ]);
});
