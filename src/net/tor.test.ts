/*
 * Drives the Tor layer and its socket lanes against a relay network that is started anew for each
 * test. The modules are loaded anew as well, because `tor.ts` keeps the hook, its run, the last
 * config and the stream count at module level. Some tests let requests pass to the relay; others
 * replace a method of the native module or the size of a file and move faked timers by minutes.
 * Real timers return before the network stops.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { files } from "@/platform/files";
import { fromUtf8, utf8 } from "@/utils/encoding";
import { type Network, startNetwork } from "../../relay/network";
import { solve } from "../../relay/testClient";

const HOUR_MS = 3_600_000;

let network: Network;

/** The modules of a phone that has just been switched on. */
async function newPhone() {
  // Dropped before the imports, the modules load again as one set, so `TorNotReadyError` here is
  // the class that `startTor` checks with `instanceof`.
  vi.resetModules();
  return {
    ...(await import("./tor")),
    ...(await import("./torSocket")),
    ...(await import("@/platform/faults")),
    ...(await import("@/platform/tor/troubles")),
    diag: (await import("./diagnostics")).useConnectionDiag,
  };
}
let phone: Awaited<ReturnType<typeof newPhone>>;

beforeEach(async () => {
  network = await startNetwork({ relay: { workBits: 4 } });
  process.env.GATEWAY = network.addresses[0];
  phone = await newPhone();
});
afterEach(async () => {
  vi.useRealTimers();
  await network.stop();
});

const official = (path: string, port = "") => `http://${network.official.onion}${port}${path}`;

it("carries requests, files and lines to the relay of an onion name, and nothing elsewhere", async () => {
  const get = (url: string) => phone.torHttpRequest(url, "GET");
  expect(await get(official("/health"))).toBeNull(); // Tor isn't on yet
  expect(await phone.startTor()).toEqual({ state: "on", socksPort: 9050 });
  expect(await get(official("/health"))).toEqual({ status: 200, body: '{"ok":true}' });
  expect(await get(official("/identity/none"))).toMatchObject({ status: 404 });
  // Another port, the gateway's own address and a public host: each gives null, as a lost answer
  // does, and doesn't throw.
  const elsewhere = [official("/health", ":81"), `${network.addresses[0]}/`, "http://example.org/"];
  for (const url of elsewhere) expect(await get(url)).toBeNull();

  const work = JSON.parse((await get(official("/blob/challenge")))?.body ?? "");
  const [source, copy] = ["source", "copy"].map((name) => `${files.cacheDirectory}${name}`);
  await files.writeBytes(String(source), utf8("encrypted"));
  const query = `?powChallenge=${work.challenge}&powNonce=${solve(work)}`;
  const uploaded = await phone.torHttpUpload(official(`/blob/upload${query}`), String(source));
  const { id, token } = JSON.parse(uploaded?.body ?? "");
  const download = official(`/blob/download/${id}?t=${token}`);
  expect(await phone.torHttpDownload(download, String(copy))).toBe(200);
  expect(fromUtf8(await files.readBytes(String(copy)))).toBe("encrypted");

  const [lines, ends]: [string[], string[]] = [[], []];
  const topic = official("/AAAAAAAAAAAAAAAAAAAAAA/json", ":8090");
  const stop = phone.subscribeNtfyOverTor(
    topic,
    (line) => lines.push(line),
    (reason) => ends.push(reason),
  );
  await vi.waitFor(() => expect(lines).toEqual([expect.stringContaining('"open"')]));
  network.official.dropConnections();
  await vi.waitFor(() => expect(ends).toHaveLength(1));
  stop();

  const log = (await phone.getTorLog()).join("\n");
  expect(log).toContain("Bootstrapped 100%");
  expect(log).not.toMatch(/onion|127\.0|health/);
});

it("waits with every start for the one run of the hook, which can refuse", async () => {
  // The first outcome refuses both waiting starts and clears the run, so the next start calls the
  // hook again. The second isn't a `TorNotReadyError` and is ignored: Tor starts, and the finished
  // run stays, so the fourth start calls nothing. That makes two calls for four starts.
  const outcomes = [new phone.TorNotReadyError("transport_unavailable:obfs4"), new Error("other")];
  const hook = vi.fn(async () => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    throw outcomes.shift();
  });
  phone.registerTorBeforeStart(hook);
  const refused = "[tor] E_TOR_NOT_READY: transport_unavailable:obfs4";
  const both = await Promise.allSettled([phone.startTor(), phone.startTor()]);
  expect(both.map((start) => start.status === "rejected" && start.reason.message)).toEqual([
    refused,
    refused,
  ]);
  expect(phone.diag.getState()).toMatchObject({ tor: "failed", lastError: `tor: ${refused}` });
  expect(await phone.torStatus()).toMatchObject({ state: "off" });

  await phone.startTor();
  await phone.startTor();
  expect(hook).toHaveBeenCalledTimes(2);
  expect(phone.diag.getState().tor).toBe("ready");
});

it("gives up on a module that doesn't answer", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  phone.setFault("tor", "hang");
  // The expectation is attached before time moves, so the rejection at 90 s finds a handler. The
  // request gives up at 25 s by its own limit.
  const failed = expect(phone.startTor()).rejects.toThrow("[tor] bootstrap timed out");
  const request = phone.torHttpRequest(official("/health"), "GET");
  await vi.advanceTimersByTimeAsync(90_000);
  await failed;
  expect(await request).toBeNull();
  expect(vi.getTimerCount()).toBe(0);
  phone.setFault("tor", "absent");
  await expect(phone.startTor()).rejects.toThrow("[tor] native module unavailable");
});

it("waits for no answer that goes on beyond its limit", async () => {
  await phone.startTor();
  const module = (await import("@/platform/tor")).tor.module();
  if (!module) throw new Error("no Tor");
  // Writes 11 bytes where 10 are allowed and never answers. Only the look at the file every 300 ms
  // can end this early: 11 > 10 makes the check throw, and the call gives null long before its 90
  // s.
  vi.spyOn(module, "httpDownload").mockImplementation(async (_, file) => {
    await files.writeBytes(file, new Uint8Array(11));
    return new Promise(() => {});
  });
  const file = `${files.cacheDirectory}endless`;
  expect(await phone.torHttpDownload(official("/health"), file, {}, undefined, 10)).toBeNull();
});

const MIB = 1 << 20;
const MINUTE_MS = 60_000;

/** Time passes at once, and a file is as large as the test says. */
async function watchTransfer() {
  await phone.startTor();
  const module = (await import("@/platform/tor")).tor.module();
  if (!module) throw new Error("no Tor");
  // Loaded after the reset, this is the copy that `tor.ts` uses; a spy on the `files` imported
  // above wouldn't reach it.
  const { files: phoneFiles } = await import("@/platform/files");
  const file = { exists: true, isDirectory: false, size: 0 };
  vi.spyOn(phoneFiles, "info").mockImplementation(async () => ({ ...file }));
  vi.spyOn(phoneFiles, "makeDirectory").mockResolvedValue();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });
  return { module, file };
}

it("gives a large file the time to leave that it takes where Tor is slow", async () => {
  const { module, file } = await watchTransfer();
  // 40 MiB are 41,943,040 bytes; at 50 a millisecond that allows about 839 s, almost 14 minutes.
  // The usual 150 s would end the upload before its answer at 10 minutes.
  file.size = 40 * MIB;
  const answer = new Promise<string>((resolve) => {
    setTimeout(resolve, 10 * MINUTE_MS, '{"status":200}');
  });
  vi.spyOn(module, "httpUpload").mockReturnValue(answer);
  const upload = phone.torHttpUpload(official(""), "file:///film");
  await vi.advanceTimersByTimeAsync(10 * MINUTE_MS);
  expect(await upload).toMatchObject({ status: 200 });
});

it("waits for a large download while much of it comes, and no longer", async () => {
  const { module, file } = await watchTransfer();
  vi.spyOn(module, "httpDownload").mockReturnValue(new Promise(() => {}));
  const end = vi.fn();
  void phone.torHttpDownload(official(""), "file:///film", {}, undefined, 50 * MIB).then(end);
  // Each 2 MiB exceeds the 1 MiB that counts as progress, so the look 300 ms later begins the 90 s
  // anew.
  for (let minute = 0; minute < 10; minute++) {
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    file.size += 2 * MIB;
  }
  expect(end).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  // The last 2 MiB were counted at 10 min 0.3 s, so the limit falls at 11 min 30.3 s. 1,000 bytes
  // don't renew it, and 31 s from here the call has ended.
  file.size += 1_000;
  await vi.advanceTimersByTimeAsync(31_000);
  expect(end).toHaveBeenCalledExactlyOnceWith(null);
});

it("keeps a lane through a lost connection and a relay's restart", async () => {
  const auth: Record<string, unknown> = { orvelId: "000-0000-0000", ackDelivery: true };
  const { onion } = network.official;
  const events = phone.IDENTITY_FORWARD_EVENTS;
  const socket = new phone.TorSioSocket(`http://${onion}`, auth, events, "control");
  expect(socket.id).toBe("ctl-1");
  const heard: string[] = [];
  // Registered first, it throws before the listener below gets the same event, which must still be
  // heard.
  socket.on("error_msg", () => {
    throw new Error("a listener that fails");
  });
  for (const event of ["connect", "disconnect", "connect_error", "error_msg"]) {
    socket.on(event, (payload) => heard.push(`${event} ${JSON.stringify(payload ?? "")}`));
  }
  const greeting = ['connect ""', 'error_msg {"code":"unknown_identity","for":"auth"}'];
  await vi.waitFor(() => expect(heard).toEqual(greeting));

  const answer = new Promise((resolve) => socket.emit("envelope", undefined, resolve));
  expect(await answer).toEqual({ ok: false, error: "not_allowed" });
  // The answer comes after 60 ms, beyond the limit of 30 ms. By 100 ms the callback must have run
  // once, with the error, and not again for the late answer.
  network.official.spoil("late", { delayMs: 60 });
  const late = vi.fn();
  socket.timeout(30).emit("late", {}, late);
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(late.mock.calls).toEqual([[new Error("operation has timed out")]]);

  heard.length = 0;
  await phone.resetTorNetwork();
  await vi.waitFor(() => expect(heard).toEqual([expect.any(String), ...greeting]));
  expect(heard[0]).toMatch(/^disconnect/);

  heard.length = 0;
  await network.official.stop();
  await vi.waitFor(() => expect(heard[0]).toMatch(/^disconnect/));
  expect(socket.connected).toBe(false);
  await network.official.restart();
  // Failed dials may have been heard meanwhile, so only the last two entries count.
  await vi.waitFor(() => expect(heard.slice(-2)).toEqual(greeting));

  // Emptied before `disconnect`, the list must end up with the bare greeting: closing by hand
  // reports no `disconnect` event. Connecting again takes a new lane ID.
  heard.length = 0;
  auth.deviceId = "device";
  socket.disconnect();
  expect(socket.connected).toBe(false);
  socket.connect();
  expect(socket.id).toBe("ctl-2");
  await vi.waitFor(() => expect(heard).toEqual(greeting));
  socket.disconnect();
});

async function watchDials() {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const module = (await import("@/platform/tor")).tor.module();
  if (!module) throw new Error("no module");
  return vi.spyOn(module, "sioConnect");
}

it("dials as soon as Tor is up", async () => {
  const dial = await watchDials();
  phone.setTorTroubles({ bootstrapMs: 5000 });
  const socket = new phone.TorSioSocket(official(""), {});
  // By the delays alone the third dial would come at 2 + 4 = 6 s; at 5 s it can only follow from
  // Tor coming up.
  await vi.advanceTimersByTimeAsync(5000);
  expect(dial).toHaveBeenCalledTimes(3); // at 0 and 2 s in vain
  await expect(dial.mock.results.at(-1)?.value).resolves.toBeUndefined();
  socket.disconnect();
});

it("dials again after 2, 4 and 8 s, and never once it is closed", async () => {
  const dial = await watchDials();
  dial.mockRejectedValue(new Error("no lane"));
  const socket = new phone.TorSioSocket(official(""), { flag: true, list: [1] });
  await vi.advanceTimersByTimeAsync(0);
  // Dials fall at 0, 2, 6 and 14 s. One millisecond before a delay ends the count is still
  // `attempt + 1`, and then one more.
  for (const [attempt, delayMs] of [2000, 4000, 8000].entries()) {
    await vi.advanceTimersByTimeAsync(delayMs - 1);
    expect(dial).toHaveBeenCalledTimes(attempt + 1);
    await vi.advanceTimersByTimeAsync(1);
    expect(dial).toHaveBeenCalledTimes(attempt + 2);
  }
  // The values of the auth object are handed over as strings, the list as its JSON.
  expect(dial.mock.lastCall?.[2]).toBe('{"flag":"true","list":"[1]"}');
  socket.disconnect();
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  expect(dial).toHaveBeenCalledTimes(4);
});
