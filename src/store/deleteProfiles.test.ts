/*
 * Runs profile deletions in a started app against a network with an official and a self-hosted
 * relay, and checks what is left on the phone and which relays were asked. Each test begins with a
 * reset and a new identity in the slot "self", but the network and its logs last for all tests.
 * Faults are put into the secure store, a database file or a relay's answer, and several tests
 * then repeat the same request, since a deletion must be able to go on after a failure.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { phoneFolder } from "@/platform/storage/phoneFolder.node";
import { type Network, startNetwork } from "../../relay/network";
import { type App, published, startProcess } from "../../test/startProcess";

let network: Network;
let app: App;
let deletion: typeof import("./deleteProfiles");

beforeAll(async () => {
  network = await startNetwork({ relay: { workBits: 4 } });
  process.env.GATEWAY = network.addresses[0];
});
afterAll(() => network.stop());
beforeEach(async () => {
  app = await startProcess();
  deletion = await import("./deleteProfiles");
  await app.identity().reset();
  await app.identity().generate();
  await published(app);
});
afterEach(() => {
  // A deletion that has asked a relay leaves the connection paused until this call. After the
  // others it returns at once.
  deletion.resumeRelay();
  vi.restoreAllMocks();
});

const addProfile = async (name: string) =>
  (await app.profiles().createProfile(name, "#3b82f6")).slotId;
const databaseOf = (slot: string) =>
  join(phoneFolder(), "documents/SQLite", slot === "self" ? "corvane.db" : `corvane_${slot}.db`);
const deletions = () => network.official.log.filter(({ name }) => name.startsWith("DELETE"));
const shown = () => app.profiles().profiles.map(({ slotId }) => slotId);

/** Everything that is there of a phone's profiles. */
const state = () => ({
  active: app.identity().activeSlotId,
  slots: app.identity().slotsList,
  name: app.identity().displayName,
});

test("a list that can't be written fails a deletion, and another try deletes only what was chosen", async () => {
  const work = await addProfile("Work");
  const family = await addProfile("Family");
  const setItem = app.secureStore.setItem;
  const writing = vi.spyOn(app.secureStore, "setItem").mockImplementation(async (name, value) => {
    if (name === "orvel.slotsList") throw new Error("full");
    await setItem(name, value);
  });
  const request = { slots: ["self"], forever: false, newPrimary: family };
  await expect(deletion.deleteProfiles(request)).rejects.toThrow("full");
  // Family was opened before the list was to be written, so it stays active though the deletion
  // failed, while the list still names all three.
  expect(state()).toEqual({ active: family, slots: ["self", work, family], name: "Family" });
  await app.identity().hydrate(); // as at the next start
  // "self" must still open: nothing is erased until the list without it has been written.
  await app.identity().switchSlot("self");
  await app.identity().switchSlot(family);

  writing.mockRestore();
  // The active profile isn't among the deleted ones this time, so none has to be opened. The
  // user's choice precedes the other usable slots, which makes the candidates [family, work] and
  // puts family first.
  expect(await deletion.deleteProfiles(request)).toMatchObject({ ok: true });
  expect(state()).toEqual({ active: family, slots: [family, work], name: "Family" });
  expect(shown()).toEqual([family, work]);
  expect([work, family, "self"].map(databaseOf).map(existsSync)).toEqual([true, true, false]);
  await app.identity().switchSlot(work);
  expect(app.identity().displayName).toBe("Work");
});

test("where the list of profiles was missed once, the others stay all the same", async () => {
  const work = await addProfile("Work");
  // The profiles store learns of Work while the list can still be read. This is the second source
  // from which the deletion gathers its slots.
  await app.profiles().hydrate();
  const getItem = app.secureStore.getItem;
  const reading = vi
    .spyOn(app.secureStore, "getItem")
    .mockImplementation(async (name) => (name === "orvel.slotsList" ? null : getItem(name)));
  await app.identity().hydrate(); // as at the next start
  reading.mockRestore();
  const request = { slots: ["self"], forever: false, newPrimary: null };
  // With "self" as the only known slot nothing would be kept, and the deletion would end in a
  // reset of the whole phone. Work is found among the shown profiles, so it is opened instead.
  expect(await deletion.deleteProfiles(request)).toMatchObject({ ok: true });
  expect(state()).toMatchObject({ active: work, name: "Work" });
  expect(shown()).toEqual([work]);
});

test("an account counts as deleted only where its relay has said so", async () => {
  const work = await addProfile("Work");
  const family = await addProfile("Family");
  const before = deletions().length;
  // JSON that breaks off, so that nobody can tell which relay has the account.
  await app.secureStore.setItem(`orvel.homeRelay.${work}`, "{");
  const request = { slots: ["self", work], forever: true, newPrimary: null };
  network.official.spoil("DELETE /identity/:id", { status: 403, answer: { error: "not now" } });
  // A failure doesn't end the round: Work is tried after "self" was refused, and both are
  // reported.
  expect(await deletion.deleteProfiles(request)).toEqual({
    ok: false,
    failed: [
      { slotId: "self", error: "not now" },
      { slotId: work, error: "home relay unknown" },
    ],
  });
  // The one request is that for "self". Work failed before any relay was asked.
  expect(deletions()).toHaveLength(before + 1);
  expect(state()).toMatchObject({ active: "self", slots: ["self", work, family] });

  // It is moving from a relay that is gone to the official one.
  const gone = { onion: network.selfHosted.onion, until: Date.now() + 1e6 };
  const moving = JSON.stringify({ onion: null, since: 1, previous: gone });
  await app.secureStore.setItem(`orvel.homeRelay.${work}`, moving);
  // Only a status below 500 counts as a refusal. A former relay that answers with a fault may be
  // gone for good, so it doesn't hold up the deletion.
  network.selfHosted.spoil("DELETE /identity/:id", { status: 500 });
  expect(await deletion.deleteProfiles(request)).toMatchObject({ ok: true });
  // One request from the first try and two from the second, for "self" again and for Work at its
  // new home.
  expect(deletions()).toHaveLength(before + 3);
  expect(network.selfHosted.log.at(-1)?.name).toBe("DELETE /identity/:id");
  expect(state()).toEqual({ active: family, slots: [family], name: "Family" });
});

test("a profile stays as long as the relay that it is leaving refuses to delete its account", async () => {
  const work = await addProfile("Work");
  const previous = { onion: network.selfHosted.onion, until: Date.now() + 1e6 };
  const moving = JSON.stringify({ onion: null, since: 1, previous });
  await app.secureStore.setItem(`orvel.homeRelay.${work}`, moving);
  network.selfHosted.spoil("DELETE /identity/:id", { status: 403, answer: { error: "not now" } });
  const request = { slots: [work], forever: true, newPrimary: null };
  // The official relay has deleted the account by now, but a 403 from the former one is a refusal,
  // and its error is passed on.
  const failed = [{ slotId: work, error: "not now" }];
  expect(await deletion.deleteProfiles(request)).toEqual({ ok: false, failed });
  expect(shown()).toContain(work);
  // The official relay is asked once more about an account that it has already deleted, and that
  // must count as success too.
  expect(await deletion.deleteProfiles(request)).toMatchObject({ ok: true });
});

test("the phone is wiped only when no other profile has a database", async () => {
  const work = await addProfile("Work");
  // The file is still there, so the profile counts as left and the phone may not be wiped, though
  // the database won't open.
  writeFileSync(databaseOf(work), "damaged ".repeat(1000));
  const request = { slots: ["self"], forever: true, newPrimary: null };
  await expect(deletion.deleteProfiles(request)).rejects.toThrow("could not open another profile");
  expect(state()).toMatchObject({ active: "self", slots: ["self", work] });
  expect(app.identity()).toMatchObject({ status: "ready", error: null });
  expect(existsSync(databaseOf(work))).toBe(true);

  const { files } = await import("@/platform/files");
  await files.remove(`file://${databaseOf(work)}`);
  // Without its database Work no longer counts as left, so the same request now resets the phone,
  // although it names "self" alone.
  expect(await deletion.deleteProfiles(request)).toEqual({ ok: true, isLeft: false });
  expect(app.identity()).toMatchObject({ identity: null, status: "idle", slotsList: ["self"] });
});

test.each([true, false])(
  "the decoy can't be deleted, or nobody would get back to the rest: forever %s",
  async (forever) => {
    app.setDuress(true);
    await app.identity().hydrate();
    const { orvelId } = app.identity().identity ?? {};
    const requests = network.official.log.length;
    const request = { slots: ["self"], forever, newPrimary: null };
    await expect(deletion.deleteProfiles(request)).rejects.toThrow("can't be deleted yet");
    expect(app.identity().identity?.orvelId).toBe(orvelId);
    // The decoy is refused before anything else is done, so even a deletion with accounts sends no
    // request.
    expect(network.official.log).toHaveLength(requests);
    app.setDuress(false);
  },
);
