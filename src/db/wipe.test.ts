/*
 * Runs the app's storage on a temporary folder and checks what a wipe, or the deletion of one
 * profile, leaves there. `startApp` loads all modules anew, so only the folder outlives a
 * "restart", as on a phone. Most tests fill the phone, disturb the wipe with a fault, a kill or
 * work that goes on beside it, and compare the names of files and stored items with what may
 * remain. `leftAfterStart` then plays the next start, which has to finish the job.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";

const parent = mkdtempSync(join(tmpdir(), "corvane-wipe-"));
afterAll(() => rmSync(parent, { recursive: true, force: true }));

/** The app's modules as a new process has them, on the phone's folder. */
async function startApp() {
  // Otherwise the imports would give the modules of the last start, with what they remember, such
  // as the result of an earlier wipe.
  vi.resetModules();
  // Loaded for its effects alone: the hooks in wipe.ts, such as `resetChannels`, do nothing by
  // default.
  await import("@/start/hookOwners");
  const [db, { files }, { ss }, faults, keys, channels] = await Promise.all([
    import("./local"),
    import("@/platform/files"),
    import("@/utils/secureStore"),
    import("@/platform/faults"),
    import("@/crypto/channelKeyStore"),
    import("@/crypto/publicChannelStore"),
  ]);
  return { db, files, ss, faults, keys, channels };
}
type App = Awaited<ReturnType<typeof startApp>>;
beforeAll(async () => void (await startApp())); // the first one takes long

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(parent, "phone-"));
  process.env.PHONE_FOLDER = folder;
});

// Not at the end of a test, or one that fails halfway would leave its fake clock or its spies to
// the next.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Sorted, for the tests compare whole lists. `DEVICE_SETTINGS` has to be in this order too.
 */
const storedItems = (): string[] =>
  Object.keys(JSON.parse(readFileSync(join(folder, "secure-store.json"), "utf8"))).sort();
/**
 * Bare names without their folders. The store's own file is left out, as `storedItems` looks into
 * it.
 */
const storedFiles = (): string[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== "secure-store.json")
    .map((entry) => entry.name)
    .sort();

/** Settings of the device, which are no part of any profile. */
const DEVICE_SETTINGS = ["app_language", "orvel.torConnection"];

const GROUP = "g+/g==";
/**
 * "self" comes last, so it is the active profile when `fillPhone` is done.
 */
const SLOTS = ["slot_2", "self"];

async function fillProfile({ db, ss, keys }: App, slot: string): Promise<void> {
  db.setActiveDbSlot(slot);
  const [own, peer] = [`own-${slot}`, `peer-${slot}`];
  await db.saveIdentity({
    orvelId: own,
    publicKeyB64: "",
    secretKeyStored: "secret",
    signingPublicKeyB64: "",
    signingSecretKeyStored: "secret",
    createdAt: 1,
  });
  // The ids of these rows are also parts of item names, such as `orvel.wallpaper.peer-self` below.
  await db.withDb((connection) =>
    connection.execute(`
      INSERT INTO contacts (orvel_id, public_key_b64, signing_public_key_b64, name, added_at)
        VALUES ('${peer}', '', '', 'Peer', 1);
      INSERT INTO groups (id, name, members, created_at) VALUES ('${slot}${GROUP}', 'G', '[]', 1);`),
  );
  await keys.saveSenderKey(`${slot}${GROUP}`, peer, {
    chainKey: new Uint8Array(32),
    iteration: 0,
  });
  // The slot stands inside some names and at the end of others: `orvel.slot_2.displayName`, but
  // `orvel.homeRelay.slot_2`. For "self" it is in neither place.
  const [inside, last] = slot === "self" ? ["orvel.", ""] : [`orvel.${slot}.`, `.${slot}`];
  // One-time prekeys 101 and 102 came with signed prekey 2, which no list names. The newest, 3, is
  // known from `spk.keyId` alone. Both secrets have to be found.
  await ss.set(`${inside}opkIds.json`, "[101,102]");
  for (const name of [
    ...["displayName", "avatarColor", "avatarImage", "profileStatus", "spkSecret.b64"],
    ...["opkSecret.101", "opkSecret.102", "spkSecret.2", `self.ratchet.${own}`],
    "backup.restored",
  ]) {
    await ss.set(inside + name, "x");
  }
  await ss.set(`${inside}spk.keyId`, "3");
  await ss.set(`${inside}spkSecret.3`, "x");
  for (const name of [
    ...[`homeRelay${last}`, `deviceId${last}`, `published.${slot}`, `notifyKeys.${slot}`],
    ...[`mailboxRoot.lastEpoch${last}`, `pbh.${own}`, `did.v1.${own}`, `wallpaper.${peer}`],
    ...[`mailboxRoot.peer.${peer}`, `deliveryToken.peer.${peer}`],
  ]) {
    await ss.set(`orvel.${name}`, "x");
  }
}

async function fillPhone(app: App): Promise<void> {
  const { db, files, ss } = app;
  // Imported here and not at the top, so that it comes from the same set of modules as `app`.
  const { nameOwn } = await import("./decoyData/lastOpened");
  for (const slot of SLOTS) await fillProfile(app, slot);
  const lists = ["orvel.slotsList", "orvel.profiles.v1", "orvel.distribution.v1"];
  for (const name of lists) await ss.set(name, '["self"]'); // one profile is missing in it
  for (const name of [
    ...["activeSlotId", "panic.v1", "pin.hash", "pin.salt.v2", "pin.len.v1", "lock.attempts.v1"],
    ...[
      "preferences.v1",
      "secdiag.v1",
      "duress.decoy.v1",
      "mailboxRoot.self",
      "mailboxRoot.untold",
    ],
    ...["mailboxRoot.lastEpoch", "deliveryToken.self", "linked_devices.json", "backup.lastAt"],
    ...["reg.cooldown.v1", "relayClock.v1", "notifiedCalls.v1", "camera.v1"],
  ]) {
    await ss.set(`orvel.${name}`, "x");
  }
  for (const name of ["__orvel_search_recents__", "lastDailySummary", ...DEVICE_SETTINGS]) {
    await ss.set(name, "x");
  }
  for (const name of ["media", "avatars", "scheduledposts", "channelposts", "channel_avatars"]) {
    await files.writeBytes(`${files.documentDirectory}${name}/picture.jpg`, new Uint8Array(1));
  }
  await nameOwn();
  await files.writeBytes(`${files.cacheDirectory}tor-media/picture.jpg`, new Uint8Array(1));
  await files.writeBytes(`${files.cacheDirectory}dec_id.jpg`, new Uint8Array(1));
  await db.withDb(() => {});
}

/** What is left of before when the next start has looked for a wipe. */
async function leftAfterStart(): Promise<string[]> {
  // True also when there was no mark at all, so it's the list given here that tells whether the
  // wipe was finished.
  const { db } = await startApp();
  expect(await db.finishInterruptedWipe()).toBe(true);
  return [...storedFiles(), ...storedItems()];
}

test("a wipe leaves nothing of any profile, and no database comes back before a restart", async () => {
  const app = await startApp();
  await fillPhone(app);
  // Shows that there was something to delete, or the empty lists below would prove nothing.
  expect(storedFiles()).toContain("corvane_slot_2.db");
  expect(await app.db.wipeDatabase()).toBe(true);
  await expect(app.db.loadContacts()).rejects.toThrow("are being deleted");
  expect(storedFiles()).toEqual([]);
  expect(storedItems()).toEqual(DEVICE_SETTINGS);
  // Until this the database stays shut, even after a wipe that succeeded.
  app.db.restartDb();
  expect(await app.db.loadContacts()).toEqual([]);
});

/** From its `last` change on, this process changes nothing more: as if it had been killed. */
async function killAfter({ files }: App, last = Number.POSITIVE_INFINITY) {
  const { secureStore } = await import("@/platform/secureStore");
  const changes: Promise<void>[] = [];
  let isOver = false;
  // Replaced at once, as a promise runs its function while it is being made. The `kill` that is
  // returned is the real one.
  let kill = () => {};
  const killed = new Promise<void>((resolve) => {
    kill = () => {
      isOver = true;
      resolve();
    };
  });
  const end = <Args extends unknown[]>(change: (...args: Args) => Promise<void>) =>
    vi.fn((...args: Args) => {
      // With `last` 2, two changes go through, and the third one kills. Without a number only a
      // call of `kill` does.
      if (!isOver && changes.length < last) {
        const done = change(...args);
        changes.push(done);
        return done;
      }
      kill();
      // Never settles. A failure would be something that the wipe could still react to, which a
      // dead process can't.
      return new Promise<void>(() => {});
    });
  // This changes only the modules loaded now. The next `startApp` gets new ones, which work again.
  secureStore.setItem = end(secureStore.setItem);
  secureStore.deleteItem = end(secureStore.deleteItem);
  files.writeBytes = end(files.writeBytes);
  files.remove = end(files.remove);
  // Changes that were let through may still be under way. They have to land before the next start
  // looks at the folder.
  return { kill, untilKilled: () => killed.then(() => Promise.allSettled(changes)) };
}

test.each([1, 2, 3, 5, 8, 13, 21, 34, 55, 89])(
  "a wipe that is killed after %i changes is finished by the next start",
  async (changes) => {
    const app = await startApp();
    await fillPhone(app);
    const { untilKilled } = await killAfter(app, changes);
    // A wipe that needs no more changes than it is allowed is never killed. Then its own end
    // decides the race.
    await Promise.race([app.db.wipeDatabase(), untilKilled()]);
    expect(await leftAfterStart()).toEqual(DEVICE_SETTINGS);
  },
);

test.each(["files.list", "sqlite"])("the mark doesn't wait for %s", async (operation) => {
  const app = await startApp();
  await fillPhone(app);
  await app.db.listOlderItems(SLOTS); // as every start does
  app.faults.setFault(operation, "hang");
  const { kill, untilKilled } = await killAfter(app);
  void app.db.wipeDatabase();
  // The mark is kept in two places, a file and an item, and both have to be there although the
  // search for databases can't go on.
  await vi.waitFor(() => {
    expect(storedFiles()).toContain("wipe.json");
    expect(storedItems()).toContain("orvel.wipe.v1");
  });
  kill();
  await untilKilled();
  expect(await leftAfterStart()).toEqual(DEVICE_SETTINGS);
});

test.each(["files", "sqlite"])("the keys are gone soon, though %s hangs", async (service) => {
  const app = await startApp();
  await fillPhone(app);
  await app.db.listOlderItems(SLOTS); // as every start does
  app.faults.setFault(service, "hang");
  void app.db.wipeDatabase();
  const keys = () => storedItems().filter((name) => /Key.b64|pin.hash/i.test(name));
  // At least three names, so that the empty list awaited next means a deletion.
  expect(keys().length).toBeGreaterThan(SLOTS.length);
  // wipe.ts waits 500 ms for the regular way before it deletes the keys beside it. The rest is
  // leeway for a slow machine.
  await vi.waitFor(() => expect(keys()).toEqual([]), 2_000);
  expect(await leftAfterStart()).toEqual(DEVICE_SETTINGS);
});

test.each(["files.remove", "files", "secureStore.deleteItem", "secureStore", "sodium"])(
  "with %s failing, the rest goes, no database opens, and the next try finishes it",
  async (operation) => {
    const app = await startApp();
    await fillPhone(app);
    await app.db.listOlderItems(SLOTS); // as every start does
    app.faults.setFault(operation, "fail");
    expect(await app.db.wipeDatabase()).toBe(false);
    // Each fault spares the other half: with the store or sodium failing, the files still go, and
    // with the files failing, the items do. What stays in that half is the mark, beside the
    // settings of the device.
    if (!operation.startsWith("files")) expect(storedFiles()).toEqual(["wipe.json"]);
    else expect(storedItems()).toEqual([...DEVICE_SETTINGS, "orvel.wipe.v1"]);
    // This opens what the wipe had shut, so the refusal now comes from `needFinishedWipe`, with
    // another message than during a wipe.
    app.db.restartDb();
    await expect(app.db.loadContacts()).rejects.toThrow("aren't deleted yet");
    app.faults.setFault(operation, null);
    // In the same process: it drops the failed result that is remembered and wipes again, which
    // opening a database doesn't do.
    expect(await app.db.finishInterruptedWipe()).toBe(true);
    expect(await app.db.loadContacts()).toEqual([]);
  },
);

test("a profile that is still being made or deleted leaves nothing after a wipe", async () => {
  const app = await startApp();
  await fillPhone(app);
  const [{ inTurn }, { locks }] = [await import("@/utils/inTurn"), await import("@/utils/locks")];
  // Holds the lock of a new profile and writes only after 500 ms. The wipe finds the lock in use,
  // waits up to 3 s for its end and then deletes everything once more, this item included.
  const change = inTurn(locks.newProfile, async () => {
    await promisify(setTimeout)(500);
    await app.ss.set("orvel.slot_2.displayName", "x");
  });
  expect(await app.db.wipeDatabase()).toBe(true);
  await change;
  expect(storedItems()).toEqual(DEVICE_SETTINGS);
});

test("a key store that hangs holds up a wipe for seconds, and doesn't count as wiped", async () => {
  const app = await startApp();
  await fillPhone(app);
  await app.db.listOlderItems(SLOTS);
  app.faults.setFault("secureStore", "hang");
  // Taken before the clock is faked, so it goes on waiting in real time.
  const realTime = promisify(setTimeout);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  const start = Date.now();
  let isGone: boolean | undefined;
  void app.db.wipeDatabase().then((result) => {
    isGone = result;
  });
  // Each round lets 50 ms pass on the fake clock for at least 5 real ones. The 40 s allowed below
  // are 800 rounds, or 4 real seconds at least.
  while (isGone === undefined) {
    await realTime(5); // the file system needs some
    await stat("."); // behind what it still has to do: the clock waits for a busy machine
    await vi.advanceTimersByTimeAsync(50);
  }
  expect(Date.now() - start).toBeLessThan(40_000); // much of it is the file system, at ten times its speed
  vi.useRealTimers();
  // Nobody can tell whether the items of a hanging store are gone, so the wipe counts as failed
  // and its mark stays for the next start.
  expect(isGone).toBe(false);
  expect(storedFiles()).toEqual(["wipe.json"]);
  expect(await leftAfterStart()).toEqual(DEVICE_SETTINGS);
});

test("on a full disk the keys go as soon as the files have gone", async () => {
  const app = await startApp();
  await fillPhone(app);
  await app.db.listOlderItems(SLOTS);
  const { secureStore } = await import("@/platform/secureStore");
  for (const operation of ["setItem", "deleteItem"] as const) {
    // Taken before the spy replaces it, or the mock would call itself.
    const work = secureStore[operation] as (...args: string[]) => Promise<void>;
    vi.spyOn(secureStore, operation).mockImplementation(async (...args: string[]) => {
      if (storedFiles().some((name) => name.endsWith(".db"))) throw new Error("the disk is full");
      await work(...args);
    });
  }
  // Items and files are deleted side by side, so this takes a wipe that comes back to the items
  // once the databases are gone.
  expect(await app.db.wipeDatabase()).toBe(true);
  expect([...storedFiles(), ...storedItems()]).toEqual(DEVICE_SETTINGS);
});

test("damaged databases and removed contacts don't hide the items that are named after them", async () => {
  const app = await startApp();
  await fillPhone(app);
  const { setContactMailboxRoot } = await import("@/net/mailboxId");
  // No contact has this id, so no row in a database leads to the items that are named after it.
  await setContactMailboxRoot("removed", Buffer.alloc(32).toString("base64"));
  const { saveToldMailboxes } = await import("@/net/mailboxList");
  await saveToldMailboxes("removed", { at: 1, list: null });
  // While the databases can still be read. After the damage they name nobody.
  await app.db.listOlderItems(SLOTS);
  for (const name of storedFiles().filter((file) => file.endsWith(".db"))) {
    writeFileSync(join(folder, "documents/SQLite", name), "damaged".repeat(1_000));
  }
  const again = await startApp();
  // Makes sure that the damage counts: the wipe can't get any names from this database.
  await expect(again.db.loadContacts()).rejects.toThrow("database key mismatch");
  expect(await again.db.wipeDatabase()).toBe(true);
  expect([...storedFiles(), ...storedItems()]).toEqual(DEVICE_SETTINGS);
  again.db.restartDb();
  expect(await again.db.loadContacts()).toEqual([]);
});

test("deleting one profile leaves the other one whole, with what both need", async () => {
  const app = await startApp();
  await fillPhone(app);
  const { getContactDeliveryToken, setContactDeliveryToken } = await import(
    "@/crypto/deliveryToken"
  );
  // The item of a token bears the peer but no slot, so both profiles share the one for "both". It
  // has to stay as long as "self" is there, while that for "only" goes with slot_2.
  for (const [slot, peer] of [
    ["slot_2", "both"],
    ["self", "both"],
    ["slot_2", "only"],
  ] as const) {
    app.db.setActiveDbSlot(slot);
    await setContactDeliveryToken(peer, "token");
  }
  app.db.setActiveDbSlot("self");
  await app.files.writeBytes(
    `${app.files.documentDirectory}avatars/slot_2_avatar.jpg`,
    new Uint8Array(1),
  );
  const before = [...storedItems(), ...storedFiles()];

  expect(await app.db.deleteIdentitySlot("slot_2")).toBe(true);
  const left = [...storedItems(), ...storedFiles()];
  // Everything whose name has the slot in it goes: items, the database and the avatar. All else
  // has to be there still, in the same order.
  expect(left).toEqual(before.filter((name) => !/slot_2|token.peer.only/i.test(name)));
  expect(await getContactDeliveryToken("both")).toBe("token");
  // Names alone don't show that "self" is whole: its database must still open and give its
  // identity.
  expect((await app.db.loadIdentity())?.orvelId).toBe("own-self");
});
