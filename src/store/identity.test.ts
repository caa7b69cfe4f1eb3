/*
 * Runs the identity store against a relay network started for these tests and a phone folder on
 * disk, and checks what the user would see, what is stored and what the relay was asked. One
 * network serves all tests, while `app` stands for the running process: assigning a new
 * `startProcess()` to it is a restart, which loses memory and keeps the folder. Tests therefore
 * act, restart, call `hydrate` and compare. Registration runs in the background after `generate`
 * and `hydrate`, so its outcome is waited for with `published` or `vi.waitFor`. Faults, spies and
 * hooks are set on the current `app` and have to be set again after a restart.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  expect,
  onTestFinished,
  test,
  vi,
} from "vitest";
import { files } from "@/platform/files";
import { phoneFolder } from "@/platform/storage/phoneFolder.node";
import { DAY_MS, HOUR_MS } from "@/utils/durations";
import { toB64 } from "@/utils/encoding";
import { type Network, startNetwork } from "../../relay/network";
import { type App, published, startProcess } from "../../test/startProcess";

let network: Network;
let app: App;

beforeAll(async () => {
  network = await startNetwork({ relay: { workBits: 4 } });
  process.env.GATEWAY = network.addresses[0];
});
afterAll(() => network.stop());
// The phone folder outlasts a process, so a new process alone would still find the identity of the
// test before.
beforeEach(async () => {
  app = await startProcess();
  await app.identity().reset();
});
// Else its last registration could meet what the next test asks of the relay.
afterEach(async () => {
  // The spies go first, so that the reset reads the key store itself and not a spoilt item.
  vi.restoreAllMocks();
  await app.identity().reset();
});

/**
 * Filters the log anew at each call, so a count taken earlier can be compared with a later one.
 */
const registrations = () => network.official.log.filter(({ name }) => name === "POST /identity");
/**
 * Has to be called before the step that registers, since `generate` starts the request without
 * waiting for it. The tests never lift the refusal, yet expect a later attempt to succeed.
 */
const refuse = (retryAfterMs: number) =>
  network.official.spoil("POST /identity", { status: 429, answer: { retryAfterMs } });
/**
 * The raw text holds item names as well as values, so one search finds either, and comparing two
 * readings shows whether anything was written between them.
 */
const secureItems = () => readFileSync(join(phoneFolder(), "secure-store.json"), "utf8");

/** Time passes as ever, and in leaps besides. */
function fakeTime(): void {
  // Only these three are faked, so file and network work goes on as usual. `shouldAdvanceTime`
  // moves the fake clock along with the real one; without it, a time limit or a wait would stand
  // still until a test advances it.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
}

test("a new identity is ready at once, registers in the background and survives a restart", async () => {
  await app.identity().hydrate();
  expect(app.identity()).toMatchObject({ identity: null, status: "idle", hydrated: true });
  const { orvelId, publicKeyB64 } = await app.identity().generate();
  // The same rule as `defaultName`: an id such as "AB-12" gives the name "ab12".
  const displayName = orvelId.toLowerCase().replaceAll("-", "");
  expect(app.identity()).toMatchObject({ status: "ready", displayName });
  await published(app);

  // The ending in capitals checks `extensionOf`, which lowers it: the copy is called
  // `self_avatar.<time>.jpeg`.
  const photo = `${files.cacheDirectory}picked.JPEG`;
  await files.writeBytes(photo, new Uint8Array(3));
  await app.identity().updateProfile("Ana", "#3b82f6", photo);
  await app.identity().updateStatus("around");
  const { avatarImage } = app.identity();
  expect(avatarImage).toMatch(/avatars\/self_avatar\.\d+\.jpeg$/);
  // `keepPhoto` returns an address that already starts with the slot's own prefix, and the
  // clean-up spares the file with that name. A size of three bytes afterwards shows that the photo
  // is still whole.
  await app.identity().updateProfile("Ana", "#3b82f6", avatarImage); // in its place already
  expect((await files.info(avatarImage ?? "")).size).toBe(3);

  app = await startProcess();
  await app.identity().hydrate();
  expect(app.identity()).toMatchObject({
    identity: { orvelId, publicKeyB64 },
    status: "ready",
    publishStatus: "published",
    displayName: "Ana",
    avatarColor: "#3b82f6",
    avatarImage,
    profileStatus: "around",
  });
});

test("a refused registration is tried again when its time has come, without an alert in the first run", async () => {
  fakeTime();
  refuse(HOUR_MS);
  await app.identity().generate();
  await vi.waitFor(() => expect(app.identity().publishStatus).toBe("failed"));
  // Counted after the refusal, so that the unforced retry during the cooldown can be shown to send
  // nothing.
  const before = registrations().length;
  await app.identity().retryPublish();
  expect(app.identity().publishError).toBe("rate_limited");
  expect(registrations()).toHaveLength(before);
  // The async variant also lets promises settle between timers, which the retry needs to get from
  // its timer to the relay.
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  await published(app);
  expect(app.alerts).toEqual([]);
  expect(app.identity().publishCooldownUntilMs).toBeNull();
});

test("the retry also comes after a restart", async () => {
  fakeTime();
  refuse(HOUR_MS);
  await app.identity().generate();
  await vi.waitFor(() => expect(app.identity().publishStatus).toBe("failed"));
  // The failed status can show before the cooldown is stored. A restart in between would find no
  // deadline to wait for.
  await vi.waitFor(() => expect(secureItems()).toContain("reg.cooldown"));

  app = await startProcess();
  await app.identity().hydrate();
  expect(app.identity()).toMatchObject({ publishStatus: "failed", publishError: "rate_limited" });
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  await published(app);
  // After this restart `begin` asks for an alert on failure, as the identity isn't published yet.
  // Waiting out a known cooldown still mustn't raise one.
  expect(app.alerts).toEqual([]);
});

test("neither a clock that is put back nor a relay's word keeps an identity unregistered for long", async () => {
  fakeTime();
  refuse(HOUR_MS);
  await app.identity().generate();
  await vi.waitFor(() => expect(secureItems()).toContain("reg.cooldown"));
  // Seen from the new clock, the stored deadline lies 30 days and an hour ahead. Neither that wait
  // nor the relay's 365 days may stand: both are expected to come down to one day.
  vi.setSystemTime(Date.now() - 30 * DAY_MS);
  refuse(365 * DAY_MS);
  await app.identity().retryPublish();
  expect(app.identity().publishRetryAfterMs).toBe(DAY_MS);

  app = await startProcess();
  await app.identity().hydrate();
  expect(app.identity().publishError).toBe("rate_limited");
  // Setting the clock fires no timers, unlike advancing them, so the retry is asked for by hand.
  vi.setSystemTime(Date.now() + DAY_MS);
  await app.identity().retryPublish();
  await published(app);
});

test.each(["publicKey", "signingPublicKey"])(
  "another %s on the relay is shown even to an identity that counts as registered",
  async (key) => {
    const { orvelId } = await app.identity().generate();
    await published(app);
    app.markRegisteredBySocketAuth(orvelId);
    // The computed name replaces just one of the two keys in the relay's answer, so each run shows
    // that this key alone is compared.
    network.official.lieAbout(orvelId, { [key]: toB64(new Uint8Array(32)) });
    await app.identity().hydrate();
    // `hydrate` shows the stored status and doesn't wait for the check against the relay, so
    // "published" stands until the mismatch is found.
    expect(app.identity().publishStatus).toBe("published");
    await vi.waitFor(() => expect(app.identity().publishStatus).toBe("failed"));
    // A login on the relay clears other failures, but it must not cover up a key mismatch.
    app.markRegisteredBySocketAuth(orvelId);
    expect(app.identity()).toMatchObject({
      publishStatus: "failed",
      publishError: expect.stringContaining("key mismatch"),
    });
    expect(app.alerts).toEqual([]);
  },
);

test("a registration waits for Tor, and a relay login covers a failed one", async () => {
  app = await startProcess(); // Tor is off
  app.setTorTroubles({ stuckAt: 10, bootstrapMs: 10 });
  const { orvelId } = await app.identity().generate();
  await vi.waitFor(() => expect(app.identity().publishStatus).toBe("failed"));
  // Nobody calls `retryPublish` here: the registration has to come through by itself once Tor
  // does.
  app.setTorTroubles({});
  await published(app);

  network.official.spoil("GET /identity/challenge", { status: 500 });
  // Forced, because the identity already counts as published.
  await app.identity().retryPublish(true);
  expect(app.identity().publishStatus).toBe("failed");
  app.markRegisteredBySocketAuth(orvelId);
  expect(app.identity()).toMatchObject({ publishStatus: "published", publishError: null });
});

test("without a Tor module the profile is ready, and says that it isn't registered", async () => {
  app.setFault("tor", "absent");
  // `goOnlineIfPossible` swallows this error. If it got through, `switchSlot` would fail after the
  // new profile had already been loaded.
  app.engine.goOnline.register(() => {
    throw new Error("no Tor");
  });
  await app.identity().generate();
  const slot = await app.identity().createSlot();
  await app.identity().switchSlot(slot);
  expect(app.identity()).toMatchObject({ status: "ready", activeSlotId: "slot_1" });
  await vi.waitFor(() => expect(app.identity().publishStatus).toBe("failed"));
});

test("duress mode shows the decoy, and neither storage nor relay are touched", async () => {
  const { orvelId } = await app.identity().generate();
  await published(app);
  app.setDuress(true);
  await app.identity().hydrate(); // makes the decoy
  const decoy = app.identity().identity;
  expect(decoy?.orvelId).not.toBe(orvelId);
  expect(app.identity()).toMatchObject({ status: "ready", publishStatus: "published" });

  // Taken after the first `hydrate`, since making the decoy may itself write. From here on, the
  // items and the request count have to stay exactly the same.
  const items = secureItems();
  const requests = network.official.log.length;
  await app.identity().hydrate();
  await app.identity().updateProfile("Somebody", "#000000", null);
  await app.identity().updateStatus("nowhere");
  await app.identity().retryPublish(true);
  await app.profiles().hydrate();
  await expect(app.identity().createSlot()).rejects.toThrow("in this mode");
  await expect(app.profiles().createProfile("x", "#000000")).rejects.toThrow("in this mode");
  expect(app.identity().displayName).toBe("Somebody");
  expect(app.profiles().profiles).toMatchObject([{ orvelId: decoy?.orvelId, isActive: true }]);
  expect(secureItems()).toBe(items);
  expect(network.official.log).toHaveLength(requests);

  // Leaving the mode empties the shown state through the subscription to the preferences, and the
  // real identity comes back only with the next `hydrate`. Its empty status shows that "nowhere"
  // was never stored.
  app.setDuress(false);
  await app.identity().hydrate();
  expect(app.identity()).toMatchObject({ identity: { orvelId }, profileStatus: "" });
});

/** The key store can't read one item, or misses it. */
function spoilItem(item: string, spoilt: () => Promise<string | null>) {
  // Kept before the spy takes its place; otherwise the call for other items would end up in the
  // mock again, without end.
  const getItem = app.secureStore.getItem;
  return vi
    .spyOn(app.secureStore, "getItem")
    .mockImplementation((name) => (name === item ? spoilt() : getItem(name)));
}

test("a failed load keeps no identity, but its slot, and can be repeated", async () => {
  await app.identity().generate();
  await app.identity().switchSlot(await app.identity().createSlot());
  const { orvelId } = app.identity().identity ?? {};
  const goOnline = vi.fn();
  app = await startProcess();
  app.engine.goOnline.register(goOnline);
  // Without it the user would move to the official relay, and all contacts would hear of it.
  const reading = spoilItem("orvel.homeRelay.slot_1", () => Promise.reject(new Error("busy")));
  // The slots are read before the home relay, so `loadActiveProfile` can still return them when
  // the later read fails.
  await app.identity().hydrate();
  const slots = { activeSlotId: "slot_1", slotsList: ["self", "slot_1"] };
  expect(app.identity()).toMatchObject({ identity: null, status: "idle", error: "busy", ...slots });
  // The slot to enter and the one to fall back to are both `slot_1`, so both loads fail. The
  // switch ends without an identity, and `goOnline` isn't reached.
  await expect(app.identity().switchSlot("slot_1")).rejects.toThrow("busy");
  expect(goOnline).not.toHaveBeenCalled();
  reading.mockRestore();
  await app.identity().hydrate();
  expect(app.identity()).toMatchObject({ identity: { orvelId }, error: null, ...slots });
  await app.identity().switchSlot("slot_1");
  // Once in all: `hydrate` loads the identity without going online, and only the switch does that.
  expect(goOnline).toHaveBeenCalledOnce();
});

test("an identity whose keys were missed once isn't replaced by a new one", async () => {
  const { orvelId } = await app.identity().generate();
  app = await startProcess();
  const reading = spoilItem("orvel.secretKey.b64", async () => null);
  await app.identity().hydrate();
  expect(app.identity()).toMatchObject({ identity: null, error: null }); // as on a new phone
  reading.mockRestore();
  // `makeIdentity` looks for a stored identity before it makes keys. It finds one now and returns
  // null, so `generate` opens that one through `openStored`.
  expect((await app.identity().generate()).orvelId).toBe(orvelId);
  expect(app.identity()).toMatchObject({ identity: { orvelId }, status: "ready" });
});

test("an identity of an earlier version outlasts a key store that takes nothing for a while", async () => {
  const { orvelId, secretKey, signingSecretKey } = await app.identity().generate();
  const { vault } = await import("@/crypto/vault");
  for (const [name, key] of [
    ["secretKey", secretKey],
    ["signSecretKey", signingSecretKey],
  ] as const) {
    // Puts both secrets back as plain base64, without the `vault1:` prefix that sealed ones carry.
    await app.secureStore.setItem(`orvel.${name}.b64`, toB64(vault.exportSecret(key)));
  }
  // In the first start the sealed keys can't be written, and the identity must open all the same.
  // The second start can write, and seals them.
  for (const fault of ["fail", null] as const) {
    app = await startProcess();
    app.setFault("secureStore.setItem", fault);
    await app.identity().hydrate();
    expect(app.identity()).toMatchObject({ identity: { orvelId }, status: "ready" });
  }
  expect(await app.secureStore.getItem("orvel.signSecretKey.b64")).toMatch(/^vault1:/);
});

test("an identity that is asked for twice at once is made once", async () => {
  // Both calls queue for `locks.newProfile`. The second finds what the first has saved and opens
  // it.
  const [one, two] = await Promise.all([app.identity().generate(), app.identity().generate()]);
  expect(two.orvelId).toBe(one.orvelId);
  app = await startProcess();
  await app.identity().hydrate();
  expect(app.identity().identity?.orvelId).toBe(one.orvelId);
});

test("a storage that hasn't opened gets another chance with the next press", async () => {
  // Opens the database once, so that its key exists before the key store misses it.
  await app.db.withDb(() => {});
  const reading = spoilItem("orvel.dbEncKey.b64", async () => null);
  app.db.restartDb();
  await expect(app.identity().generate()).rejects.toThrow("database key mismatch");
  reading.mockRestore();
  // `makeIdentity` restarts a database that has failed for good, so pressing again is enough and
  // the app needn't be restarted.
  await app.identity().generate();
  expect(app.identity()).toMatchObject({ status: "ready", error: null });
});

test("a database that hangs while it opens holds up none after a reset", async () => {
  let calls = 0;
  // The first call works, as `calls` is 0 then; each later one gets a promise that never settles.
  app.setFault("sqlite", async (work) => (calls++ > 0 ? new Promise(() => {}) : work()));
  app.db.restartDb();
  // The count has to pass 1 before the reset, or nothing would be hanging yet.
  await vi.waitFor(() => expect(calls).toBeGreaterThan(1));
  await app.identity().reset();
  app.setFault("sqlite", null);
  await app.identity().generate();
  expect(app.identity().status).toBe("ready");
});

test("a reset that leaves something says so, and a new identity comes after the rest has gone", async () => {
  const { orvelId } = await app.identity().generate();
  app.setFault("secureStore.deleteItem", "fail");
  expect(await app.identity().reset()).toBe(false);
  expect(app.identity()).toMatchObject({ identity: null, status: "idle", error: null });
  // `generate` first tries to finish the wipe, and makes no keys while old data remains.
  await expect(app.identity().generate()).rejects.toThrow("can't be deleted yet");

  app = await startProcess();
  app.setFault("secureStore.deleteItem", "fail");
  await app.identity().hydrate();
  expect(app.identity()).toMatchObject({ identity: null, status: "idle", error: null });
  app.setFault("secureStore.deleteItem", null);
  const { orvelId: next } = await app.identity().generate();
  expect(secureItems()).not.toContain(orvelId);

  app = await startProcess();
  await app.identity().hydrate();
  expect(app.identity().identity?.orvelId).toBe(next);
  expect(await app.identity().reset()).toBe(true);
});

test("a reset deletes every profile, and the next identity is found after a restart", async () => {
  await app.identity().generate();
  await app.identity().switchSlot(await app.identity().createSlot());
  const lost = [app.identity().identity?.orvelId, "slot_1"];
  // The shown list no longer names `slot_1`, so the reset has to find that profile from what is
  // stored.
  app.useIdentity.setState({ slotsList: ["self"], error: "old" }); // as after a failed load
  const resetting = app.identity().reset();
  // Started while the reset holds `locks.identityReset`, so it waits for its end. Otherwise the
  // wipe would take the new identity along.
  const generating = app.identity().generate(); // by someone who doesn't wait
  await resetting;
  expect(app.identity()).toMatchObject({ identity: null, error: null });
  // Covers file and folder names and the secure items, not what is inside other files.
  const left = readdirSync(phoneFolder(), { recursive: true }).join() + secureItems();
  for (const name of lost) expect(left).not.toContain(name);

  const { orvelId } = await generating;
  await published(app);
  app = await startProcess();
  await app.identity().hydrate();
  expect(app.identity()).toMatchObject({ identity: { orvelId }, activeSlotId: "self" });
});
