/*
 * Runs the profile and identity stores in a started app against a local relay network, and checks
 * that profiles can be created, switched and removed without mixing or losing data. Before each
 * test a new process gets a fresh identity in the slot "self" and waits until it is published.
 * Many tests replace `secureStore.setItem` to fail, delay or stop one named write, then compare
 * what the stores show with what the database and the secure store hold.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { type Network, startNetwork } from "../../relay/network";
import { type App, published, startProcess } from "../../test/startProcess";

let network: Network;
let app: App;

beforeAll(async () => {
  network = await startNetwork({ relay: { workBits: 4 } });
  process.env.GATEWAY = network.addresses[0];
});
afterAll(() => network.stop());
beforeEach(async () => {
  app = await startProcess();
  await app.identity().reset();
  await app.identity().generate();
  await published(app);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
/**
 * Writes to the database that is open at that moment, not to a named profile's. That is why the
 * callers check the profile first.
 */
const store = (id: string) =>
  app.db.saveMessage({ id, chatId: "c", direction: "in", body: id, createdAt: 1, type: "text" });
const storedIds = () =>
  app.db.withDb(async (db) =>
    (await db.all<{ id: string }>("SELECT id FROM messages")).map((row) => row.id),
  );
const shown = () => app.profiles().profiles.map(({ slotId, isActive }) => [slotId, isActive]);

test("profiles come and go while messages for the first arrive, and each stays in its own", async () => {
  const acknowledged: string[] = [];
  let isOver = false;
  // Starts a message about every millisecond without waiting for the one before, so that some are
  // under way whenever a switch begins. Those refused because another profile is open count as not
  // acknowledged, and must not be stored either.
  const arrivals = (async () => {
    for (let i = 0; !isOver; i++) {
      const id = `m${i}`;
      void app.work
        .runForProfile("self", async (checkProfile) => {
          // Waits of 0 to 6 ms let messages overtake each other: `m7` waits 0 ms and can be done
          // before `m6`, which waits 6 ms. Hence both lists are sorted at the end.
          await pause(i % 7);
          checkProfile();
          await store(id);
        })
        .then(
          () => acknowledged.push(id),
          () => {},
        );
      await pause(1);
    }
  })();

  await vi.waitFor(() => expect(acknowledged.length).toBeGreaterThan(5));
  const first = await app.profiles().createProfile("Work", "#3b82f6");
  const second = await app.identity().createSlot();
  expect(app.identity()).toMatchObject({
    activeSlotId: "self",
    slotsList: ["self", first.slotId, second],
  });
  await app.profiles().switchProfile(first.slotId);
  expect(app.identity()).toMatchObject({
    identity: { orvelId: first.orvelId },
    displayName: "Work",
  });
  expect(await storedIds()).toEqual([]);
  // Not awaited, so the next call comes while the way back to "self" is still under way. It must
  // start a switch of its own, although the active slot is already the one it asks for.
  void app.profiles().switchProfile("self");
  await app.profiles().switchProfile(first.slotId); // where it still is, but no longer will be
  expect(app.identity().activeSlotId).toBe(first.slotId);
  await app.profiles().switchProfile(second);
  await app.profiles().hydrate();
  expect(shown()).toEqual([
    ["self", false],
    [first.slotId, false],
    [second, true],
  ]);
  expect(await storedIds()).toEqual([]);
  await app.profiles().removeProfile(second); // goes to the first profile before
  // Time for messages to arrive again now that the first profile is open.
  await pause(20);
  isOver = true;
  await arrivals;
  await app.profiles().removeProfile(first.slotId);

  expect(shown()).toEqual([["self", true]]);
  expect(app.identity().slotsList).toEqual(["self"]);
  // Holds in both directions: no acknowledged message is lost, and none is stored whose sender was
  // told that it failed.
  expect((await storedIds()).sort()).toEqual(acknowledged.sort());
});

test("work that outlasts a switch fails at its next write", async () => {
  const slot = await app.identity().createSlot();
  let goOn = () => {};
  const network = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Stands for work that waits for the network during the whole switch: `goOn` is called only
  // after it, so the check is the first thing to happen in the new profile.
  const waiting = app.work.runForProfile("self", async (checkProfile) => {
    await network;
    checkProfile();
    await store("late");
  });
  const writing = app.work.runForProfile("self", async (checkProfile) => {
    for (let i = 0; ; i++) {
      await new Promise(setImmediate);
      checkProfile();
      await store(`a${i}`);
      await store(`b${i}`); // nothing to check after a wait for the database
    }
  });
  // Attached before the switch starts. `writing` may be rejected while the test still waits for
  // the switch, and would then count as an unhandled rejection.
  const outcomes = Promise.allSettled([waiting, writing]);

  // Only these two are faked. `setImmediate` stays real, so the writing loop keeps running while
  // the clock is moved on in steps of a second.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const switching = app.identity().switchSlot(slot);
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(1_000);
    expect(app.db.getActiveDbSlot()).toBe(slot);
  });
  vi.useRealTimers();
  await switching;
  goOn();
  for (const outcome of await outcomes) {
    expect(outcome).toMatchObject({ reason: { name: "ProfileChangedError" } });
  }
  // Reads the new profile's database: no write of either piece of work may have slipped into it.
  expect(await storedIds()).toEqual([]);
  await expect(app.work.runForProfile("self", async () => {})).rejects.toThrow("has changed");
  await published(app); // or it goes on in the next test, on the files that this one deletes
});

test("a list that can't be written fails the creation, and nothing stays behind", async () => {
  const { createIdentity } = await import("@/crypto/identity");
  const identity = createIdentity("self");
  // Kept from before the spy is set, as the replacement would otherwise call itself.
  const setItem = app.secureStore.setItem;
  const spy = vi.spyOn(app.secureStore, "setItem").mockImplementation(async (name, value) => {
    if (name === "orvel.slotsList") throw new Error("full");
    await setItem(name, value);
  });
  await expect(app.identity().createSlot()).rejects.toThrow("full");
  // The identity is given by the caller, so that the attempt can be repeated with the same one
  // below.
  await expect(app.profiles().createProfile("", "#3b82f6", identity)).rejects.toThrow("full");
  expect(app.identity()).toMatchObject({
    slotsList: ["self"],
    activeSlotId: "self",
    status: "ready",
  });
  // The identity had a place in a new slot before the list was written, and has to be gone after
  // the failure.
  expect(await app.db.loadIdentity("slot_1")).toBeNull();

  spy.mockRestore();
  const entry = await app.profiles().createProfile("", "#3b82f6", identity); // the same again
  expect(entry.displayName).toBe(identity.orvelId.slice(0, 8).toLowerCase());
  // A third call with an identity that already has a profile returns the same slot and adds no
  // second one.
  expect(await app.profiles().createProfile("", "#3b82f6", identity)).toEqual(entry);
  await app.profiles().switchProfile(entry.slotId);
  expect(app.identity().identity?.publicKeyB64).toBe(identity.publicKeyB64);
});

// Functions, because this table is built when the module loads, before `beforeEach` has assigned
// `app`.
test.each([
  () => app.profiles().createProfile("Work", "#3b82f6"),
  () => app.identity().createSlot(),
])("a profile that is ready only when the decoy is open doesn't show there", async (create) => {
  const { setItem } = app.secureStore;
  let goOn = () => {};
  // Resolves when the creation reaches the write of the slots' list. By then its check for duress
  // mode at the start has passed, so the decoy opens in the middle of it.
  const isWaiting = new Promise<void>((wait) => {
    vi.spyOn(app.secureStore, "setItem").mockImplementation(async (name, value) => {
      if (name === "orvel.slotsList") {
        wait();
        await new Promise<void>((resolve) => {
          goOn = resolve;
        });
      }
      await setItem(name, value);
    });
  });
  const creating = create();
  await isWaiting;
  app.setDuress(true);
  await app.identity().hydrate();
  goOn();
  await creating;
  expect(app.identity().slotsList).toEqual(["self"]);
  app.setDuress(false);
  // The creation did succeed; it just wasn't shown. Back in the user's own profile, the new slot
  // appears.
  await app.identity().hydrate();
  expect(app.identity().slotsList).toHaveLength(2);
});

test("a profile leaves nothing when the phone dies before it is listed", async () => {
  const { setItem } = app.secureStore;
  const written: string[] = [];
  const death = new Promise<void>((die) => {
    vi.spyOn(app.secureStore, "setItem").mockImplementation((name, value) => {
      // Remembers the items written for the new slot, to look for them after the restart.
      if (/slot_1/.test(name)) written.push(name);
      if (name !== "orvel.slotsList") return setItem(name, value);
      die();
      // Never settles: for this process the write has no end, like one that is cut off by the
      // phone's death.
      return new Promise(() => {});
    });
  });
  // The abandoned creation may still fail in the background, and nobody waits for it.
  void app
    .identity()
    .createSlot()
    .catch(() => {});
  await death;
  app = await startProcess();
  await app.identity().hydrate();
  const left = async () => {
    const items = await Promise.all(written.map((name) => app.secureStore.getItem(name)));
    return written.filter((_, i) => items[i] !== null);
  };
  // Without this, the check below would also pass if nothing had been written at all.
  expect(written).not.toEqual([]);
  // Polled, since the items may be cleared away after `hydrate` has returned.
  await expect.poll(left).toEqual([]);
});

test("a list of profiles that is written too late brings back none that was given up", async () => {
  const { setItem } = app.secureStore;
  let isLate = false;
  let writing: Promise<unknown> = Promise.resolve();
  vi.spyOn(app.secureStore, "setItem").mockImplementation((name, value) => {
    const before = writing;
    // Delays the first write of the slots' list alone, by longer than the creation waits for it.
    // The creation has failed by the time this write lands.
    const delayMs = name === "orvel.slotsList" && !isLate ? 5_200 : 0;
    isLate ||= delayMs > 0;
    // Each write starts after the one before has ended, so a later correction of the list can't
    // overtake the delayed write and be replaced by it.
    const write = before.then(() => pause(delayMs)).then(() => setItem(name, value));
    writing = write;
    return write;
  });
  await expect(app.identity().createSlot()).rejects.toThrow("timed out");
  await writing;
  expect(await app.secureStore.getItem("orvel.slotsList")).toBe('["self"]');
});

test("profiles come and go also while the switcher's list can't be written", async () => {
  const { setItem } = app.secureStore;
  vi.spyOn(app.secureStore, "setItem").mockImplementation(async (name, value) => {
    if (name === "orvel.profiles.v1") throw new Error("full");
    await setItem(name, value);
  });
  await app.profiles().hydrate();
  // The new entry is held in memory only. `removeProfile` counts the shown entries and refuses
  // when there is just one, so it depends on this list of two.
  const { slotId } = await app.profiles().createProfile("Work", "#3b82f6");
  expect(shown()).toContainEqual([slotId, false]);
  await app.profiles().removeProfile(slotId);
  expect(shown()).not.toContainEqual([slotId, false]);
});

test("an active profile that can't be stored leaves the one before in use", async () => {
  const slot = await app.identity().createSlot();
  const { orvelId } = app.identity().identity ?? {};
  app.setFault("secureStore.setItem", "fail");
  // The switch has to be undone in the identity store and in the database layer, which are both
  // checked below.
  await expect(app.identity().switchSlot(slot)).rejects.toThrow("secureStore");
  app.setFault("secureStore.setItem", null);
  expect(app.identity()).toMatchObject({
    identity: { orvelId },
    status: "ready",
    activeSlotId: "self",
  });
  expect(app.db.getActiveDbSlot()).toBe("self");
});

test("a new profile takes no other one's place, also where the list of them was lost", async () => {
  const slot = await app.identity().createSlot();
  const before = await app.db.loadIdentity(slot);
  await app.secureStore.deleteItem("orvel.slotsList");
  // The existing slot's data must count as taken even though the stored list no longer names it.
  expect(await app.identity().createSlot()).not.toBe(slot);
  expect((await app.db.loadIdentity(slot))?.orvelId).toBe(before?.orvelId);
});

test.each(["locked", "deleted"])(
  "a start opens the profile in use when the first one is %s",
  async (first) => {
    const slot = await app.identity().createSlot();
    await app.identity().switchSlot(slot);
    // Without its key the first profile's database can't be opened, which is the "locked" case.
    // The "deleted" case loses the file as well.
    await app.secureStore.deleteItem("orvel.dbEncKey.b64");
    const database = `${app.db.databaseFolder()}corvane.db`;
    if (first === "deleted") await files.remove(database);
    app = await startProcess();
    await app.db.finishInterruptedWipe();
    let reads = 0;
    app.setFault("secureStore.getItem", async (work) => {
      if (reads++ > 0) await pause(5); // the database's key comes first
      return work();
    });
    // Started without waiting, so that opening the database and finding the profile in use run
    // side by side, as the delayed reads above are meant to stress.
    app.db.warmUpDb();
    const hydrated = app.identity().hydrate();
    await app.db.waitForDbReady();
    expect(app.db.getDbFatalError()).toBeNull();
    await hydrated;
    expect(app.identity()).toMatchObject({ activeSlotId: slot, status: "ready" });
    // A locked database must be left in place, and a deleted one must not be created again as an
    // empty file.
    expect((await files.info(database)).exists).toBe(first === "locked");
  },
);

test("the list drops what has no database, and follows a new order", async () => {
  const { orvelId } = app.identity().identity ?? {};
  const gone = { slotId: "gone", orvelId: "x", displayName: "x", avatarColor: "", createdAt: 1 };
  // Listed twice and without a database: the first is dropped for the missing file, the second as
  // a repetition.
  await app.secureStore.setItem("orvel.profiles.v1", JSON.stringify([gone, gone]));
  const a = await app.identity().createSlot();
  const b = await app.identity().createSlot();
  await app.profiles().hydrate();
  expect(app.profiles().profiles.map(({ slotId }) => slotId)).toEqual(["self", a, b]);
  expect(app.profiles().profiles[0]).toMatchObject({ orvelId, isActive: true });
  // `b` gets place 0 and "self" place 1. `a` isn't named, so it gets 2, the length of the order,
  // and comes last.
  await app.profiles().applyDeletion([], [b, "self"]);
  expect(app.profiles().profiles.map(({ slotId }) => slotId)).toEqual([b, "self", a]);

  await app.profiles().updateProfileMeta("self", "Me", "#6366f1");
  // This profile isn't active, so its look goes straight to its stored items. The switch below
  // shows that it is read from there.
  await app.profiles().updateProfileMeta(b, "Other", "#6366f1");
  await app.identity().switchSlot(b);
  expect(app.identity()).toMatchObject({ displayName: "Other", avatarColor: "#6366f1" });
  await expect(app.identity().deleteSlot("self")).rejects.toThrow("Cannot delete primary slot");
});
