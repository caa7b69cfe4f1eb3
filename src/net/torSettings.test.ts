/*
 * Runs the Tor connection settings against simulated faults and a simulated clock, from the pure
 * stall rule up to whole starts of the app. Storage lives in a folder that is new for each test,
 * while `startApp` loads the modules anew, so a second call within a test is a restart that finds
 * what the first one stored. Faults and troubles are set on the app it returns, and have to be
 * there before the step they should hit. Time moves only when a test advances it, which makes the
 * moment of each switch exact.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";

const NOT_READY = "[tor] E_TOR_NOT_READY: transport_unavailable:obfs4";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "phone-"));
  vi.stubEnv("PHONE_FOLDER", folder);
  vi.useFakeTimers({ now: 1_000_000 });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** The app after a new start, on the same storage. */
async function startApp() {
  // Module state such as the settings read, the running watchdog and the noted start must not
  // outlive a start. The imports come after the reset, so that they all share the new instances.
  vi.resetModules();
  const { setFault } = await import("@/platform/faults");
  const { setTorTroubles } = await import("@/platform/tor/troubles");
  const { moveApp } = await import("@/platform/appState/index.node");
  const { registerTorBeforeStart, startTor } = await import("./tor");
  const settings = await import("./torSettings");
  registerTorBeforeStart(settings.applyStoredSettings);
  const state = settings.useTorConnection.getState;
  return { ...settings, state, startTor, moveApp, setFault, setTorTroubles };
}

// Limits are exclusive: at progress 10, 30,000 ms of silence still pass and 30,001 don't. From 15
// on the limit is 150,000 ms. The fifth row moved 1 ms ago, but is over the total of 300,000.
it.each([
  [{ progress: 10, sinceProgress: 30_000, sinceStart: 30_000 }, false],
  [{ progress: 10, sinceProgress: 30_001, sinceStart: 30_001 }, true],
  [{ progress: 50, sinceProgress: 150_000, sinceStart: 150_000 }, false],
  [{ progress: 50, sinceProgress: 150_001, sinceStart: 150_001 }, true],
  [{ progress: 90, sinceProgress: 1, sinceStart: 300_001 }, true],
  [{ progress: 100, sinceProgress: 300_001, sinceStart: 300_001 }, false],
])("takes %j for stalled: %s", async (since, isStalled) => {
  const { isBootstrapStalled } = await startApp();
  const now = 1_000_000;
  const [lastProgressAt, startedAt] = [now - since.sinceProgress, now - since.sinceStart];
  const state = { progress: since.progress, startedAt, lastProgressAt, now };
  expect(isBootstrapStalled(state)).toBe(isStalled);
});

it("searches for a transport that works", async () => {
  const first = await startApp();
  first.setTorTroubles({ stuckAt: 10 });
  await first.startTor();
  const tried = [first.state().transport];
  first.useTorConnection.subscribe(({ transport }) => {
    if (transport !== tried.at(-1)) tried.push(transport);
  });
  // The watchdog looks every 5 s and wants more than 30 s of silence, so it leaves a way after 35
  // s: at 35, 70, 105 and 140 s. After the last way the search begins again with the first.
  await vi.advanceTimersByTimeAsync(145_000);
  expect(tried).toEqual(["direct", "snowflake", "obfs4", "meek", "direct"]);
  // Now at 215 s: the second round went on at 175 and 210 s.
  await vi.advanceTimersByTimeAsync(70_000);
  expect(first.state().transport).toBe("obfs4");
  first.setTorTroubles({});
  await vi.advanceTimersByTimeAsync(1000);
  expect(first.state()).toMatchObject({ mode: "auto", progress: 100, error: null });
});

it("begins with a bridge once two starts needed one, and now and then without", async () => {
  const remembered = { mode: "auto", custom: [], lastWorking: "meek" };
  vi.resetModules();
  const { ss } = await import("@/utils/secureStore");
  await ss.set("orvel.torConnection", JSON.stringify(remembered)); // by an older build
  const begunWith: string[] = [];
  for (let start = 1; start <= 12; start++) {
    const app = await startApp();
    const isBlocked = start < 10;
    if (isBlocked) app.setTorTroubles({ stuckAt: 10 });
    await app.startTor();
    begunWith.push(app.state().transport);
    const isSearching = isBlocked && app.state().transport === "direct";
    // Long enough for the one switch at 35 s, too short for the next at 70 s.
    if (isSearching) await vi.advanceTimersByTimeAsync(40_000);
    app.setTorTroubles({});
    // Reaching 100 also stores the new count, which the next start reads.
    await vi.advanceTimersByTimeAsync(1_000);
    expect(app.state().progress).toBe(100);
  }
  const direct = (starts: number) => Array(starts).fill("direct");
  // The missing count is taken as 0. Starts 1 and 2 raise it to 2, so 3 to 9 begin with the bridge
  // that worked, not with the remembered one. Start 10 tries without, gets through and sets the
  // count back to 0.
  expect(begunWith).toEqual([...direct(2), ...Array(7).fill("snowflake"), ...direct(3)]);
});

it.each(["its user", "a push"])("takes no absence for a stall when %s comes", async (waker) => {
  const app = await startApp();
  const { asSystemTask } = await import("@/platform/appState/androidTimers");
  app.setTorTroubles({ stuckAt: 10 });
  await app.startTor();
  app.moveApp("background");
  vi.setSystemTime(Date.now() + 3_600_000); // no timer has run
  // The task never ends, so timers stay allowed although the app is still in the background.
  if (waker === "a push") void asSystemTask(() => new Promise(() => {}));
  else app.moveApp("active");
  // The wait is counted from the return. Counted from the start, the hour away would end the
  // direct way at the first look.
  await vi.advanceTimersByTimeAsync(25_000);
  expect(app.state().transport).toBe("direct");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(app.state().transport).toBe("snowflake");
});

it("never connects in another way than the user chose", async () => {
  const before = await startApp();
  expect(await before.setTorConnection("obfs4")).toEqual({ ok: true, accepted: 0, rejected: 0 });

  const app = await startApp();
  app.setFault("tor.startTransports", "fail");
  await expect(app.startTor()).rejects.toThrow(NOT_READY);
  // A refused start doesn't use up the check: the next one applies the settings again, and is
  // refused again.
  await expect(app.startTor()).rejects.toThrow(NOT_READY);
  expect(app.state().error).toBe("transport_unavailable:obfs4");
  app.setFault("tor.startTransports", null);
  await app.startTor();
  expect(app.state()).toMatchObject({ transport: "obfs4", error: null });

  app.setFault("tor.startTransports", "fail");
  // The choice is stored and doesn't reject, though its transport fails. Only the start after it
  // does.
  await app.setTorConnection("snowflake");
  await expect(app.startTor()).rejects.toThrow("transport_unavailable:snowflake");
  await app.setTorConnection("auto");
  // In automatic mode a failed switch doesn't bar the start.
  expect(await app.startTor()).toBeDefined();
});

it("doesn't connect before it knows what the user chose", async () => {
  await (await startApp()).setTorConnection("obfs4");
  const app = await startApp();
  app.setFault("secureStore.getItem", "fail");
  // Falling back to the defaults here would connect directly, against the stored choice. The
  // failed read isn't kept, so the next start reads again.
  await expect(app.startTor()).rejects.toThrow("[tor] E_TOR_NOT_READY");
  app.setFault("secureStore.getItem", null);
  await app.startTor();
  expect(app.state()).toMatchObject({ mode: "obfs4", transport: "obfs4" });
});

it("takes no choice that the next start wouldn't know", async () => {
  const app = await startApp();
  await app.setTorConnection("direct");
  app.setFault("secureStore.setItem", "fail");
  await expect(app.setTorConnection("obfs4")).rejects.toThrow();
  // The old settings are put back, and the transport was never switched, since storing comes
  // first.
  expect(app.state()).toMatchObject({ mode: "direct", transport: "direct" });
});

it("keeps the user's own bridges", async () => {
  const app = await startApp();
  expect(await app.setTorConnection("custom")).toEqual({ ok: false, error: "no_valid_bridges" });
  expect(await app.setTorConnection("custom", "192.0.2.1:443\nnonsense")).toEqual({
    ok: true,
    accepted: 1,
    rejected: 1,
  });
  await app.setTorConnection("direct");
  // Choosing another mode keeps the bridge lines, and without a text the stored ones count as
  // accepted.
  expect(await app.setTorConnection("custom")).toMatchObject({ ok: true, accepted: 1 });
  expect(await app.setTorConnection("by magic")).toEqual({ ok: false, error: "invalid_mode" });
  app.setFault("tor.setTorConfig", "absent");
  expect(await app.setTorConnection("obfs4")).toEqual({ ok: false, error: "bridges_unsupported" });
});
