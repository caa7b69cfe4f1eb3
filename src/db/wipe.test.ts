import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";

vi.setConfig({ testTimeout: 20_000 }); // each start loads all modules again

const parent = mkdtempSync(join(tmpdir(), "corvane-wipe-"));
afterAll(() => rmSync(parent, { recursive: true, force: true }));

/** The app's modules as a new process has them, on the phone's folder. */
async function startApp() {
  vi.resetModules();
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

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(parent, "phone-"));
  process.env.PHONE_FOLDER = folder;
});

const storedItems = (): string[] =>
  Object.keys(JSON.parse(readFileSync(join(folder, "secure-store.json"), "utf8"))).sort();
const storedFiles = (): string[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== "secure-store.json")
    .map((entry) => entry.name)
    .sort();

/** Settings of the device, which are no part of any profile. */
const DEVICE_SETTINGS = ["app_language", "orvel.torConnection"];

const GROUP = "g+/g==";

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
  await db.withDb((connection) =>
    connection.execute(`
      INSERT INTO contacts (orvel_id, public_key_b64, signing_public_key_b64, name, added_at)
        VALUES ('${peer}', '', '', 'Peer', 1);
      INSERT INTO groups (id, name, members, created_at) VALUES ('${GROUP}${slot}', 'G', '[]', 1);`),
  );
  await keys.saveSenderKey(`${GROUP}${slot}`, peer, {
    chainKey: new Uint8Array(32),
    iteration: 0,
  });
  const [inside, last] = slot === "self" ? ["orvel.", ""] : [`orvel.${slot}.`, `.${slot}`];
  await ss.set(`${inside}opkIds.json`, "[101,102]");
  for (const name of [
    ...["displayName", "avatarColor", "avatarImage", "profileStatus", "spkSecret.b64"],
    ...["opkSecret.101", "opkSecret.102", "spkSecret.2", `self.ratchet.${own}`],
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
  for (const slot of ["slot_2", "self"]) await fillProfile(app, slot);
  const lists = ["orvel.slotsList", "orvel.profiles.v1", "orvel.distribution.v1"];
  for (const name of lists) await ss.set(name, '["self"]'); // one profile is missing in it
  for (const name of [
    ...["activeSlotId", "panic.v1", "pin.hash", "pin.salt.v2", "pin.len.v1", "lock.attempts.v1"],
    ...["preferences.v1", "secdiag.v1", "duress.decoy.v1", "mailboxRoot.self"],
    ...["mailboxRoot.lastEpoch", "deliveryToken.self", "linked_devices.json", "backup.lastAt"],
    "reg.cooldown.v1",
  ]) {
    await ss.set(`orvel.${name}`, "x");
  }
  for (const name of ["__orvel_search_recents__", "lastDailySummary", ...DEVICE_SETTINGS]) {
    await ss.set(name, "x");
  }
  for (const name of ["media", "avatars", "scheduledposts", "channelposts", "channel_avatars"]) {
    await files.writeBytes(`${files.documentDirectory}${name}/picture.jpg`, new Uint8Array(1));
  }
  await files.writeBytes(`${files.cacheDirectory}tor-media/picture.jpg`, new Uint8Array(1));
  await files.writeBytes(`${files.cacheDirectory}dec_id.jpg`, new Uint8Array(1));
  await db.withDb(() => {});
}

test("a wipe leaves nothing of any profile, and no database comes back before a restart", async () => {
  const app = await startApp();
  await fillPhone(app);
  expect(storedFiles()).toContain("corvane_slot_2.db");
  await app.db.wipeDatabase();
  await expect(app.db.loadContacts()).rejects.toThrow("are being deleted");
  expect(storedFiles()).toEqual([]);
  expect(storedItems()).toEqual(DEVICE_SETTINGS);
  app.db.restartDb();
  expect(await app.db.loadContacts()).toEqual([]);
});

test.each(["files.list", "files.remove", "sqlite"])(
  "a wipe that is cut off when it reaches %s is finished by the next start",
  async (operation) => {
    const first = await startApp();
    await fillPhone(first);
    first.faults.setFault(operation, "hang");
    void first.db.wipeDatabase().catch(() => {});
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(storedItems()).toContain("orvel.wipe.v1");

    const second = await startApp();
    expect(await second.db.loadIdentity()).toBeNull();
    expect(await second.db.loadContacts()).toEqual([]);
    expect(storedFiles()).toEqual(["corvane.db"]);
    expect(storedItems()).toEqual([...DEVICE_SETTINGS, "orvel.dbEncKey.b64"].sort());
  },
);

test("a failing step doesn't stop the others, and is reported", async () => {
  const app = await startApp();
  await fillPhone(app);
  app.faults.setFault("files.remove", "fail");
  await expect(app.db.wipeDatabase()).rejects.toThrow("the wipe left something behind");
  expect(storedItems()).toEqual([...DEVICE_SETTINGS, "orvel.wipe.v1"].sort());
});

test("deleting one profile leaves the other one whole", async () => {
  const app = await startApp();
  await fillPhone(app);
  await app.db.deleteIdentitySlot("slot_2");
  const left = storedItems().filter((name) => name.includes("slot_2"));
  // What contacts and groups share with other profiles goes with a full wipe only.
  expect(left.filter((name) => !/peer|channelKey/.test(name))).toEqual([]);
  expect(storedFiles()).not.toContain("corvane_slot_2.db");
  expect((await app.db.loadIdentity())?.orvelId).toBe("own-self");
});
