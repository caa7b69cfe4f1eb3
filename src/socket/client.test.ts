/*
 * Plays the relay to the app's one connection and watches what the client does with it.
 * `FakeSocket` stands in for the socket over Tor: `come` delivers an event from the relay, while
 * `sent`, `redials` and `isClosed` show the client's reaction. The connection, the stores and the
 * local database outlive a single test, so the hooks put back what the next one relies on. Where
 * waits are measured, a fake clock has to be in place before the connection is opened.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { nacl } from "@/crypto/primitives";
import { vault } from "@/crypto/vault";
import {
  clearPrekeySecrets,
  getAcceptedSpkKeyId,
  getSpkCreatedAt,
  setAcceptedSpkKeyId,
  setSpkCreatedAt,
} from "@/db/local";
import { resetTorNetwork } from "@/net/tor";
import { useTorConnection } from "@/net/torSettings";
import { moveApp } from "@/platform/appState/index.node";
import { setFault } from "@/platform/faults";
import { noteCalleeOffline, showAlert } from "@/runtime/services";
import "@/start/hookOwners";
import { useConnection } from "@/store/connection";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { toB64 } from "@/utils/encoding";
import { FakeSocket } from "../../test/fakeSocket";
import { connect, disconnect, getSocket, isConnected, syncNow } from "./client";
import { getDeviceId } from "./connection/deviceId";
import { secureRelayUrl } from "./connection/openRelaySocket";
import { SPK_ROTATION_INTERVAL_MS } from "./connection/preKeyRenewal";
import { broadcastProfileUpdate } from "./profile/broadcast";

// Vitest moves these calls above the imports. The factory therefore loads the fake by itself, and
// can't use the `FakeSocket` that is imported above.
vi.mock("@/net/torSocket", async (original) => ({
  ...(await original<object>()),
  TorSioSocket: (await import("../../test/fakeSocket")).FakeSocket,
}));
vi.mock("@/net/tor", async (original) => ({
  ...(await original<object>()),
  resetTorNetwork: vi.fn(async () => {}),
}));
vi.mock("./profile/broadcast", async (original) => ({
  ...(await original<object>()),
  broadcastProfileUpdate: vi.fn(async () => {}),
}));
vi.mock("./receiving/intake", async (original) => ({
  ...(await original<object>()),
  // The id of an envelope chooses its fate: "broken" fails, and any other id is itself given back
  // as the outcome of handling it.
  handleIncomingV2: async ({ id }: { id: string }) => {
    if (id === "broken") throw new Error("broken");
    return id;
  },
}));
// The ways beside the relay connection.
vi.mock("./mailboxSocket", async (original) => ({
  ...(await original<object>()),
  connectMailboxSocket: async () => null,
  disconnectMailboxSocket: () => {},
  fetchMailboxOverTor: async () => 0,
}));
vi.mock("@/net/notificationStream", () => ({
  startMailboxPushSubscription: () => {},
  stopMailboxPushSubscription: () => {},
}));

// Stands at the top level, not in a hook: the table of bad challenges below is built while the
// tests are collected, before any hook runs, and needs the identity's public key.
await vault.unlock("self");
const identity = createIdentity();
const other = createIdentity();

beforeEach(async () => {
  // Emptied in place, since the list belongs to the class and keeps the sockets of earlier tests.
  // The duress test expects to find none.
  FakeSocket.opened.length = 0;
  // Or a login uploads prekeys, and under a fake clock waits for their answer for good.
  await setAcceptedSpkKeyId(1);
});
afterEach(() => {
  // A connection that is still there would be kept for the same identity, and the next test would
  // get this test's socket with its past redials.
  disconnect();
  vi.useRealTimers();
  usePreferences.setState({ duressActive: false });
});

/**
 * Gives the new socket only if no connection for this identity is open. `connect` has made it by
 * the time it returns, so the relay's events can follow at once.
 */
function connectFake(): FakeSocket {
  connect(identity);
  return FakeSocket.newest;
}

describe("the relay's challenge", () => {
  const relay = nacl.box.keyPair();
  // Seals `length` bytes for the identity as a relay would, with a fresh nonce. The length is free
  // so that both sides of the 64-byte limit can be tried.
  const challenge = (length: number) => {
    const nonce = nacl.randomBytes(24);
    const secret = new Uint8Array(length).fill(5);
    return {
      ephemeralPubKey: toB64(relay.publicKey),
      nonce: toB64(nonce),
      ciphertext: toB64(nacl.box(secret, nonce, identity.publicKey, relay.secretKey)),
    };
  };

  it("is answered", () => {
    const socket = connectFake();
    socket.come("auth:challenge", challenge(64));
    expect(socket.payloadOf("auth:response")).toEqual({ plain: toB64(new Uint8Array(64).fill(5)) });
  });

  // Each row fails at another check of `answerChallenge`. The 65 bytes open well and are refused
  // for their length alone; the replaced nonce has the right length, but isn't the one that the
  // box was sealed with.
  it.each([
    ["holds more than a challenge does", challenge(65)],
    ["doesn't open", { ...challenge(32), nonce: toB64(new Uint8Array(24)) }],
    ["has a short key", { ...challenge(32), ephemeralPubKey: toB64(new Uint8Array(31)) }],
    ["has a short nonce", { ...challenge(32), nonce: toB64(new Uint8Array(23)) }],
    ["is nothing at all", null],
  ])("closes the connection when it %s", (_, payload) => {
    const socket = connectFake();
    socket.come("auth:challenge", payload);
    expect(socket.payloadOf("auth:response")).toBeUndefined();
    expect(socket.isClosed).toBe(true);
  });
});

describe("a connection", () => {
  const SECOND_MS = 1_000;
  let socket: FakeSocket;

  beforeEach(() => {
    // Only these are faked. Promises and `setImmediate` go on as usual, so work that doesn't wait
    // for a timer still gets done. The outer hook has finished its database write by then, on the
    // real clock.
    vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
    socket = connectFake();
    // Connected, but not logged in: the wait for the login begins here.
    socket.come("connect");
  });

  /** Seconds from now on until each of the calls. */
  const secondsUntil = async (moments: () => number[], passingS: number) => {
    // Taken before the time passes. Calls from before this moment would come out negative, which
    // is why callers cut them off with `slice`. `moments` is a function, so that the list is read
    // after the wait.
    const start = Date.now();
    await vi.advanceTimersByTimeAsync(passingS * SECOND_MS);
    return moments().map((at) => (at - start) / SECOND_MS);
  };

  // The second wait is twice the first and counts from the second "connect". A login ends the
  // waiting, hence no redial in 100 s, and also takes the wait back to 7 s for the next
  // connection.
  it("is dialled anew when no login comes within 7 s, the next time within 14 s", async () => {
    expect(await secondsUntil(() => socket.redials, 20)).toEqual([7]);
    socket.come("connect");
    expect(await secondsUntil(() => socket.redials.slice(1), 20)).toEqual([14]);
    socket.come("connect");
    socket.come("auth:ok", { opkCount: 100 });
    expect(isConnected()).toBe(true);
    expect(await secondsUntil(() => socket.redials.slice(2), 100)).toEqual([]);
    socket.come("connect");
    expect(await secondsUntil(() => socket.redials.slice(2), 20)).toEqual([7]);
  });

  // The bad challenge undoes the login at once, and the redial follows after the same 7 s as for a
  // login that never came.
  it("that a bad challenge has closed comes back, after a login too", async () => {
    socket.come("auth:ok", { opkCount: 100 });
    socket.come("auth:challenge", null);
    expect(isConnected()).toBe(false);
    expect(await secondsUntil(() => socket.redials, 20)).toEqual([7]);
  });

  // The gaps between the redials are 3, 6, 12, 24, 30 and 30 s: doubled each time, up to half a
  // minute. The first redial goes without new circuits. They come with the second at 9 s, and then
  // not at 45 s, only 36 s later, but at 75 s.
  it("that is lost comes back in growing steps, with new circuits once a minute", async () => {
    const resets: number[] = [];
    vi.mocked(resetTorNetwork).mockImplementation(async () => void resets.push(Date.now()));
    const lossAt = Date.now();
    const sinceLoss = (times: number[]) => times.map((at) => (at - lossAt) / SECOND_MS);
    socket.come("disconnect");
    expect(useConnection.getState().online).toBe(false);
    await vi.advanceTimersByTimeAsync(10 * SECOND_MS);
    socket.come("connect_error", { message: "no way there" }); // changes nothing
    await vi.advanceTimersByTimeAsync(100 * SECOND_MS);
    expect(sinceLoss(socket.redials)).toEqual([3, 9, 21, 45, 75, 105]);
    expect(sinceLoss(resets)).toEqual([9, 75]);

    // Being connected is enough to count as online, without a login. It also starts the steps anew
    // at 3 s. The loss comes 110 s after the first one, so the redial at 119 s is 44 s after the
    // last reset: too early for another.
    socket.come("connect");
    expect(useConnection.getState().online).toBe(true);
    socket.redials.length = 0;
    socket.come("disconnect");
    expect(await secondsUntil(() => socket.redials, 10)).toEqual([3, 9]);
    expect(resets).toHaveLength(2); // the minute between them goes on
  });

  it("is kept for its identity, and replaced for another", () => {
    expect(connect(identity)).toBe(socket);
    expect(socket.redials).toEqual([]);
    connect(other);
    expect(socket.isClosed).toBe(true);
    expect(FakeSocket.newest.auth.orvelId).toBe(other.orvelId);
    expect(getSocket()).toBe(FakeSocket.newest);
  });

  // One second of the first 7 is left when the app goes away. A redial after 1 s would mean that
  // the old wait had gone on.
  it("has all its time for the login again when the app comes back", async () => {
    await vi.advanceTimersByTimeAsync(6 * SECOND_MS);
    moveApp("background");
    moveApp("active");
    expect(await secondsUntil(() => socket.redials, 10)).toEqual([7]);
  });

  // The clock stands still between the loss and the return, so the redial can't be the one that is
  // due after 3 s.
  it("is revived at once when the app comes back", () => {
    useIdentity.setState({ identity });
    socket.come("disconnect");
    moveApp("background");
    moveApp("active");
    expect(socket.redials).toEqual([Date.now()]);
  });
});

// Progress at 25, 50 and 75 s starts the half minute anew each time. At 100 s the same 25 is
// reported again, which is no progress, so the time runs out at 105 s.
it("counts as offline once Tor has got no further for half a minute", () => {
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
  useConnection.setState({ online: true });
  connectFake();
  const isOnline = () => useConnection.getState().online;
  for (const progress of [5, 10, 25]) {
    vi.advanceTimersByTime(25_000);
    useTorConnection.setState({ progress });
  }
  vi.advanceTimersByTime(25_000);
  useTorConnection.setState({ progress: 25 });
  expect(isOnline()).toBe(true);
  vi.advanceTimersByTime(5_000);
  expect(isOnline()).toBe(false);
});

// `connect` throws, while `syncNow` ends quietly. Neither may get as far as opening a socket.
it("stays away from the network in duress mode", async () => {
  usePreferences.setState({ duressActive: true });
  expect(() => connect(identity)).toThrow("offline");
  await syncNow(identity);
  expect(FakeSocket.opened).toEqual([]);
});

// The first connection is up when the second can't be made. It is given up all the same, since it
// belongs to the other identity.
it("says so when there is no Tor, and holds no connection then", () => {
  useConnection.setState({ online: true });
  connect(identity);
  setFault("tor", "absent");
  expect(() => connect(other)).toThrow("embedded Tor, which is unavailable");
  // Lifted before the last checks, so that a failure in them doesn't leave the following tests
  // without Tor.
  setFault("tor", null);
  expect(getSocket()).toBeNull();
  expect(useConnection.getState().online).toBe(false);
});

// Both rows start from 20 s without an answer, which still counts as online. The second adds 10 s
// and so reaches the half minute.
it.each<[string, (socket: FakeSocket) => void]>([
  ["has failed", (socket) => socket.come("connect_error", { message: "no way there" })],
  ["has led nowhere", () => void vi.advanceTimersByTime(10_000)],
])("is offline once the first attempt %s, and not before", (_, happen) => {
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
  useConnection.setState({ online: true });
  const socket = connectFake();
  vi.advanceTimersByTime(20_000);
  expect(useConnection.getState().online).toBe(true);
  happen(socket);
  expect(useConnection.getState().online).toBe(false);
});

// The second call starts before the first can have stored anything. No other test here uses this
// slot, so there is no id yet that both could simply read.
it("makes one device id for calls at the same moment", async () => {
  const [first, second] = await Promise.all([getDeviceId("slot_7"), getDeviceId("slot_7")]);
  expect(first).toBe(second);
  expect(await getDeviceId("slot_7")).toBe(first);
});

describe("after a login", () => {
  const DAY_MS = 86_400_000;

  beforeEach(async () => {
    await clearPrekeySecrets();
    // Set again after the clearing, so that a missing accepted key isn't what makes these logins
    // upload. The test that wants just that clears once more.
    await setAcceptedSpkKeyId(1);
  });

  it("prekeys are published from a phone that the identity is new to", async () => {
    await clearPrekeySecrets();
    const socket = connectFake();
    socket.acknowledge = () => ({ ok: true });
    socket.come("auth:ok", { opkCount: 100 });
    await vi.waitFor(async () => expect(await getAcceptedSpkKeyId()).not.toBeNull());
  });

  it("an upload whose answer got lost is repeated without another login", async () => {
    // With `shouldAdvanceTime` the fake clock also moves along with the real one, and waits
    // between the explicit steps don't stand still.
    vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    const socket = connectFake();
    const uploads = () => socket.sent.filter(({ event }) => event === "prekeys:upload").length;
    socket.come("connect");
    socket.come("auth:ok", { opkCount: 0 });
    await vi.waitFor(() => expect(uploads()).toBe(1));
    await vi.advanceTimersByTimeAsync(10_000);
    // Answers come only from here on: the first upload has had none for 10 s. The loop then passes
    // 5 s at a time until the second one, with no other "auth:ok" in between.
    socket.acknowledge = () => ({ ok: true });
    await vi.waitFor(async () => {
      await vi.advanceTimersByTimeAsync(5_000);
      expect(uploads()).toBe(2);
    });
  });

  // Fewer than 20 one-time prekeys, or an unknown number, is reason enough to upload. With 20 the
  // age of the signed one decides: six days are fine, the full interval isn't.
  it.each([
    { opkCount: 19, ageMs: DAY_MS, uploads: true },
    { opkCount: undefined, ageMs: DAY_MS, uploads: true },
    { opkCount: 20, ageMs: 6 * DAY_MS, uploads: false },
    { opkCount: 20, ageMs: SPK_ROTATION_INTERVAL_MS, uploads: true },
  ])("prekeys are renewed in time: %o", async ({ opkCount, ageMs, uploads }) => {
    await setSpkCreatedAt(Date.now() - ageMs);
    const socket = connectFake();
    socket.acknowledge = () => ({ ok: true });
    socket.come("auth:ok", { opkCount });
    // Sent after a login whether or not prekeys are due, so it shows in every row that the work
    // after the login has begun.
    await vi.waitFor(() => expect(socket.payloadOf("deliveryToken:register")).toBeDefined());
    const deviceId = await getDeviceId("self");
    expect(socket.auth.deviceId).toBe(deviceId);
    if (uploads) {
      await vi.waitFor(() => {
        expect(socket.payloadOf("prekeys:upload")).toMatchObject({ deviceId });
      });
      await vi.waitFor(async () => {
        // Each row with an upload starts at an age of a day or more, so less than a day proves a
        // new date. A missing date counts as 0 and fails.
        expect(Date.now() - ((await getSpkCreatedAt()) ?? 0)).toBeLessThan(DAY_MS);
      });
    } else {
      await new Promise((resolve) => setTimeout(resolve, 50));
      expect(socket.payloadOf("prekeys:upload")).toBeUndefined();
    }
  });

  it("contacts hear of the profile once they are known", async () => {
    const isTold = () => vi.mocked(broadcastProfileUpdate).mock.calls.length;
    const socket = connectFake();
    socket.acknowledge = () => ({ ok: true });
    socket.come("auth:ok", { opkCount: 100 });
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(isTold()).toBe(0);
    // Only the change from loading to loaded tells the contacts. Setting `loading` to false a
    // second time adds no call.
    useContacts.setState({ loading: true });
    expect(isTold()).toBe(0);
    useContacts.setState({ loading: false });
    useContacts.setState({ loading: false });
    expect(isTold()).toBe(1);
  });
});

// "retry" and the failing "broken" get no acknowledgement, so the relay still has them. Neither
// does the envelope whose id is a number. One that fails doesn't hold up those behind it.
it("acknowledges what was handled, and leaves the rest at the relay", async () => {
  const socket = connectFake();
  for (const id of ["retry", "broken", "persisted", "dropped"]) {
    socket.come("envelope:v2", { id, ciphertext: "" });
  }
  socket.come("envelope:v2", { id: 5 });
  await vi.waitFor(() => {
    expect(socket.sent.map(({ payload }) => payload.id)).toEqual(["persisted", "dropped"]);
  });
});

it("dials anew once the relay knows the identity", async () => {
  useIdentity.setState({ retryPublish: async () => {}, publishStatus: "published" });
  const socket = connectFake();
  socket.come("connect");
  socket.come("error_msg", { code: "unknown_identity", for: "auth" });
  await vi.waitFor(() => expect(socket.redials).toHaveLength(1));

  socket.come("auth:ok", { opkCount: 100 });
  socket.come("error_msg", { code: "unknown_identity", for: "auth" });
  // Lets promises that are already settled run their course. Without this turn a wrong redial
  // could come after the check and go unnoticed.
  await new Promise(setImmediate);
  expect(socket.redials).toHaveLength(1);
});

// Here the registration has failed, so the refusal leaves the app offline. The login then arrives
// on the same socket, without a "connect" before it that could have set the state.
it("is online once the relay lets a new identity in on the connection that it had refused", async () => {
  useIdentity.setState({ retryPublish: async () => {}, publishStatus: "failed" });
  const isOnline = () => useConnection.getState().online;
  const socket = connectFake();
  socket.come("connect");
  socket.come("error_msg", { code: "unknown_identity", for: "auth" });
  await vi.waitFor(() => expect(isOnline()).toBe(false));
  socket.come("auth:ok", { opkCount: 100 });
  expect(isOnline()).toBe(true);
});

it("doesn't dial on and on behind the duress PIN, where nothing can be registered", async () => {
  const socket = connectFake();
  socket.come("connect");
  // Switched on only now, for `connect` itself throws in duress mode. The status "published" would
  // otherwise lead to a redial, as in the test of a known identity.
  usePreferences.setState({ duressActive: true });
  useIdentity.setState({ retryPublish: async () => {}, publishStatus: "published" }); // the decoy's
  socket.come("error_msg", { code: "unknown_identity", for: "auth" });
  await new Promise(setImmediate);
  expect(socket.redials).toEqual([]);
});

it("lets a registration that ends late revive no connection that was closed", async () => {
  // Holds the registration open, so that `disconnect` can come between its start and its end.
  let end = () => {};
  const retryPublish = () => new Promise<void>((resolve) => (end = resolve));
  useIdentity.setState({ retryPublish, publishStatus: "published" });
  const socket = connectFake();
  socket.come("error_msg", { code: "unknown_identity", for: "auth" });
  disconnect();
  end();
  await new Promise(setImmediate);
  expect(socket.isClosed).toBe(true);
});

// "peer_offline" ends a call only as the answer to "call:invite". The list with a single alert
// shows that the hangup before it raised none.
it("tells that a called contact is offline, and nothing else of that kind", () => {
  const alerts: string[] = [];
  let ended = 0;
  showAlert.register((title) => void alerts.push(title));
  noteCalleeOffline.register(() => void ended++);
  const socket = connectFake();
  socket.come("error_msg", { code: "peer_offline", for: "call:hangup:v2" });
  expect(ended).toBe(0);
  socket.come("error_msg", { code: "peer_offline", for: "call:invite" });
  expect([ended, alerts]).toEqual([1, ["Contact offline"]]);
});

it.each([
  [`http://${"a".repeat(56)}.onion:80`, `http://${"a".repeat(56)}.onion:80`],
  [`http://${"A".repeat(56)}.onion`, `https://${"A".repeat(56)}.onion`],
  ["ws://relay.example/x", "wss://relay.example/x"],
  ["http://localhost:3000", "http://localhost:3000"],
  ["http://localhost.example", "https://localhost.example"],
])("goes to %s as %s", (url, secure) => {
  expect(secureRelayUrl(url)).toBe(secure);
  expect(() => secureRelayUrl(`ftp://${url}`)).toThrow("Insecure connection protocol");
});
