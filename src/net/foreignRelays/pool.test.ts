/*
 * Runs the pool against fake sockets and a faked clock, so that minutes pass at once. A test
 * starts a send, lets the pool open its socket, plays the relay's part on `FakeSocket.newest`, and
 * then looks at the answer and at what has left. The sockets gather in a list shared by all tests,
 * which is emptied before each one.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { currentMailbox, generateMailboxRoot, mailboxAuthProof } from "@/net/mailboxId";
import { NotReachedError } from "@/net/notReached";
import { toB64 } from "@/utils/encoding";
import { FakeSocket } from "../../../test/fakeSocket";
import { createRelayPool } from "./pool";

const ONION = `${"a".repeat(56)}.onion`;
const envelope = { id: "1", to: "box", ciphertext: "", nonce: "" };

const solve = vi.fn(async () => "00000000");
/**
 * Call it inside a test: `Date.now` is looked up here, and before `useFakeTimers` it would be the
 * real one.
 */
const createPool = () =>
  createRelayPool({
    openSocket: (url, handshake) => new FakeSocket(url, handshake).asSocket(),
    request: async () => null,
    now: Date.now,
    throwAwayMailbox: () => currentMailbox(generateMailboxRoot(), Date.now()),
    prove: mailboxAuthProof,
    solve,
  });

beforeEach(() => {
  FakeSocket.opened.length = 0;
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
});
afterEach(() => void vi.useRealTimers());

async function logIn() {
  // Advancing by nothing still lets pending promises run, so `send` gets as far as opening its
  // socket.
  await vi.advanceTimersByTimeAsync(0);
  // Set before `auth:ok`, since the envelope follows the login without further help from the test.
  FakeSocket.newest.acknowledge = () => ({ ok: true });
  FakeSocket.newest.come("mailbox:challenge", { nonce: toB64(new Uint8Array(32)) });
  expect(FakeSocket.newest.payloadOf("mailbox:auth:response")).toBeDefined();
  FakeSocket.newest.come("auth:ok");
}

it("closes a connection that nobody has used for five minutes", async () => {
  const pool = createPool();
  const sent = pool.send(ONION, envelope);
  await logIn();
  expect(await sent).toEqual({ ok: true });
  // The faked time has stood still since the send, so 299,999 ms is one short of the limit and
  // 300,000 reaches it.
  expect(pool.closeIdle(Date.now() + 299_999)).toBe(0);
  expect(pool.isConnected(ONION)).toBe(true);
  expect(pool.closeIdle(Date.now() + 300_000)).toBe(1);
  expect(pool.size()).toBe(0);
  expect(FakeSocket.newest.isClosed).toBe(true);
});

it("sends nothing on a connection that the phone has slept through", async () => {
  const pool = createPool();
  const first = pool.send(ONION, envelope);
  await logIn();
  await first;
  vi.setSystemTime(Date.now() + 300_000); // the timers have stood still
  const second = pool.send(ONION, envelope);
  await logIn();
  expect(await second).toEqual({ ok: true });
  // The second `send` closed the first socket as idle before it opened its own.
  expect(FakeSocket.opened.map(({ isClosed }) => isClosed)).toEqual([true, false]);
});

it("opens another one, under another name, after the relay has hung up", async () => {
  const pool = createPool();
  const first = pool.send(ONION, envelope);
  await logIn();
  await first;
  FakeSocket.newest.come("disconnect");
  const second = pool.send(ONION, envelope);
  await logIn();
  expect(await second).toEqual({ ok: true });
  const [old, fresh] = FakeSocket.opened;
  expect(old?.isClosed).toBe(true);
  expect(fresh?.auth.mailboxId).not.toBe(old?.auth.mailboxId);
});

it.each<[string, (socket: FakeSocket) => void]>([
  ["signs only nonces", (s) => s.come("mailbox:challenge", { nonce: toB64(new Uint8Array(31)) })],
  ["is refused", (s) => s.come("error_msg", { code: "busy" })],
  ["can't connect", (s) => s.come("connect_error")],
  ["waits in vain", () => void vi.advanceTimersByTime(45_000)],
])("has sent nothing when it %s", async (_, happen) => {
  const pool = createPool();
  // The expectation is attached before the failure is caused, so the rejection finds a handler
  // when it comes.
  const sent = expect(pool.send(ONION, envelope)).rejects.toThrow(NotReachedError);
  await vi.advanceTimersByTimeAsync(0);
  happen(FakeSocket.newest);
  await sent;
  expect(FakeSocket.newest.payloadOf("envelope:mb")).toBeUndefined();
  expect([pool.size(), FakeSocket.newest.isClosed]).toEqual([0, true]);
});

it("answers null when the relay has the envelope, and says nothing", async () => {
  const pool = createPool();
  const sent = pool.send(ONION, envelope);
  await logIn();
  // Still in time: the login is through, but `send` has a few promise steps to go before it emits
  // the envelope.
  FakeSocket.newest.acknowledge = () => undefined;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await sent).toBeNull();
});

it.each([
  [22, 1],
  [23, 0],
])("does work of %d bits for an envelope %d times", async (difficulty, times) => {
  // The mock is shared, so the call from the row before would be counted too.
  solve.mockClear();
  const pool = createPool();
  const sent = pool.send(ONION, envelope);
  await logIn();
  const puzzle = { ok: false, error: "pow_required", challenge: "c", difficulty };
  // The relay repeats its demand even after work was done. One call at 22 bits therefore also
  // shows that the pool doesn't solve twice for one envelope.
  FakeSocket.newest.acknowledge = () => puzzle;
  expect(await sent).toEqual(puzzle);
  expect(solve).toHaveBeenCalledTimes(times);
});

it("lets go of senders that wait for a login when everything is closed", async () => {
  const pool = createPool();
  const sent = expect(pool.send(ONION, envelope)).rejects.toThrow(NotReachedError);
  await vi.advanceTimersByTimeAsync(0);
  // Nobody has logged in yet, so closing has to reject the promise that the sender waits for.
  pool.closeAll();
  await sent;
});
