/*
 * Runs requests, a lane, cached pictures and the stream that tells of mail against a network of
 * relays started once for all tests here. After each test the stream, the foreign relays and the
 * set faults are cleared, but the official relay's log goes on. The expected counts therefore
 * build on one another, and the tests that follow the stream must run in this order.
 */
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { setFault } from "@/platform/faults";
import { files } from "@/platform/files";
import { setTorTroubles } from "@/platform/tor/troubles";
import { DAY_MS } from "@/utils/durations";
import { fromUtf8, toB64 } from "@/utils/encoding";
import { type Network, startNetwork } from "../../relay/network";
import { closeForeignRelays, sendViaForeignRelay } from "./foreignRelays";
import { getOwnCurrentMailbox } from "./mailboxId";
import {
  mailboxTopic,
  startMailboxPushSubscription,
  stopMailboxPushSubscription,
  streamUrl,
} from "./notificationStream";
import { learnRelayTime } from "./relayClock";
import { relayFetch } from "./relayFetch";
import { torCachedImage } from "./torImages";
import { TorSioSocket } from "./torSocket";

let network: Network;

beforeAll(async () => {
  network = await startNetwork();
  process.env.GATEWAY = network.addresses[0];
});
afterEach(() => {
  stopMailboxPushSubscription();
  closeForeignRelays();
  setTorTroubles({});
  setFault("tor", null);
});
afterAll(() => network.stop());

const countOf = (name: string) =>
  network.official.log.filter((entry) => entry.name === name).length;

it("answers any status, and fails only without an answer", async () => {
  const url = `http://${network.official.onion}/identity/nobody`;
  const { ok, status, statusText, headers } = await relayFetch(url);
  expect([ok, status, statusText, headers.get("content-type")]).toEqual([false, 404, "404", null]);
  setTorTroubles({ lostAnswers: 1 });
  await expect(relayFetch(url)).rejects.toThrow("relay_unreachable");
  setFault("tor", "absent");
  await expect(relayFetch(url)).rejects.toThrow("tor_unavailable");
  // A loopback address is fetched directly, so it answers while Tor is absent.
  const [address] = network.addresses;
  expect((await relayFetch(`${address}/onion/${network.official.onion}/80/health`)).ok).toBe(true);
});

it("ends a request at once when its connection is closed", async () => {
  const socket = new TorSioSocket(`http://${network.official.onion}`, {});
  // With a limit of a minute, an early error can only stem from `disconnect`, which must settle
  // the waiting callback.
  const error = new Promise((resolve) => socket.timeout(60_000).emit("envelope:mb", {}, resolve));
  socket.disconnect();
  expect(await error).toEqual(new Error("operation has timed out"));
});

it("fetches a picture once and keeps it", async () => {
  const url = `http://${network.official.onion}/relay/info`;
  // The second call starts before the first has ended and has to share its download: the log below
  // shows one request.
  const [first, second] = await Promise.all([torCachedImage(url), torCachedImage(url)]);
  expect(second).toBe(first);
  expect(fromUtf8(await files.readBytes(first ?? ""))).toContain("features");
  setFault("tor", "absent");
  expect(await torCachedImage(url)).toBe(first);
  expect(countOf("GET /relay/info")).toBe(1);
  // Tor is back, so the two nulls come from the missing picture and the host without an onion
  // name.
  setFault("tor", null);

  expect(await torCachedImage(`http://${network.official.onion}/no-picture`)).toBeNull();
  expect(await torCachedImage("http://host.example/picture")).toBeNull();
  expect(await files.list(`${files.cacheDirectory}tor-media`)).toHaveLength(1);
});

it("hears of mail as it arrives, also after the relay has lied about the day", async () => {
  const { mailboxIdB64 } = await getOwnCurrentMailbox(Date.now());
  const relaySays = (now: number) =>
    learnRelayTime(JSON.stringify({ error: "stale_signature", now }));
  // Seventy days ahead, the stream opens for another mailbox than the one asked for above. The
  // right time must make it open again, or the message would reach a mailbox that nobody follows.
  relaySays(Date.now() + 70 * DAY_MS);
  const onMessage = vi.fn();
  startMailboxPushSubscription(onMessage);
  await vi.waitFor(() => expect(countOf("GET /:topic/json")).toBe(1));
  relaySays(Date.now());
  await vi.waitFor(() => expect(countOf("GET /:topic/json")).toBe(2));
  await sendViaForeignRelay(network.official, {
    id: "1",
    to: mailboxIdB64,
    ciphertext: toB64(new Uint8Array(9)),
    nonce: toB64(new Uint8Array(24)),
    epk: toB64(new Uint8Array(32)),
  });
  await vi.waitFor(() => expect(onMessage).toHaveBeenCalledTimes(1));
});

it("opens the stream again 30 s after it broke", async () => {
  startMailboxPushSubscription(() => {});
  await vi.waitFor(() => expect(countOf("GET /:topic/json")).toBe(3));
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
  network.official.dropConnections();
  // The interval of 0 looks again without moving the faked clock, so the 30 s begin with the timer
  // set after the break.
  await vi.waitUntil(() => vi.getTimerCount() > 0, { interval: 0 });
  await vi.advanceTimersByTimeAsync(30_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(countOf("GET /:topic/json")).toBe(4));
});

// Without a path, no port and port 80 both turn into 8090; a path keeps the address as it is.
it.each([
  ["http://a.onion", "http://a.onion:8090/x/json"],
  ["http://a.onion:80/", "http://a.onion:8090/x/json"],
  ["http://a.onion:80/path", "http://a.onion:80/path/x/json"],
])("follows the stream of %s at %s", (onionUrl, url) => {
  expect(streamUrl(onionUrl, "x")).toBe(url);
  // The topic is the mailbox ID in URL-safe base64: `+` becomes `-`, `/` becomes `_`, and the
  // padding goes.
  expect(mailboxTopic("+/+/+/+/+/+/+/+/+/+/+w==")).toBe("-_-_-_-_-_-_-_-_-_-_-w");
});
