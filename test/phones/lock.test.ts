import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const storedItems = ({ folder }: Phone): Record<string, string> =>
  JSON.parse(readFileSync(join(folder, "secure-store.json"), "utf8"));

test("the decoy shows nothing real, and the way back shows everything", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.write(ben.orvelId, "meet me at the bridge");
  await ben.app.isNewest(anna.orvelId, "meet me at the bridge");
  await ben.app.contacts.acceptContact(anna.orvelId);
  await ben.app.write(anna.orvelId, "yes");
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 2);
  await until(() => anna.tray.items.length > 0);
  await anna.app.preferences.set("mutedChats", [ben.orvelId]);
  const before = storedItems(anna)["orvel.preferences.v1"];
  await anna.app.copySensitiveText("meet me at the bridge");

  await anna.app.lock.showDecoy();
  const shown = JSON.stringify([
    await anna.app.contacts.contacts(),
    await anna.app.messages.previews(),
    await anna.app.messages.unreadCounts(),
    await anna.app.groups.groups(),
    await anna.app.profiles.profiles(),
    await anna.app.preferences.mutedChats(),
    (await anna.app.identity.identity())?.orvelId,
    await anna.app.paste(),
  ]);
  for (const secret of [ben.orvelId, anna.orvelId, "Ben", "Anna", "bridge"]) {
    expect(shown).not.toContain(secret);
  }
  expect((await anna.app.contacts.contacts()).length).toBeGreaterThan(2);
  expect(anna.tray).toEqual({ items: [], badge: 0 });

  expect(await anna.app.lock.showReal()).toBe(true);
  expect((await anna.app.identity.identity())?.orvelId).toBe(anna.orvelId);
  expect(await anna.app.texts(ben.orvelId)).toEqual(["meet me at the bridge", "yes"]);
  expect(storedItems(anna)["orvel.preferences.v1"]).toBe(before);
  await ben.app.write(anna.orvelId, "still there?");
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 3);
});

test("killed at any moment of a change of the PIN, the owner gets in", async () => {
  const anna = await startPhone({ name: "Anna", hasSlowStorage: true });
  let [old, next] = ["111111", "222222"];
  await anna.app.lock.setPIN(old);
  await anna.app.preferences.set("appLockEnabled", true);
  for (const moment of [0, 110, 125, 140, 155, 170, 300]) {
    const setting = anna.app.lock.setPIN(next).catch(() => {});
    await pause(moment);
    await anna.kill();
    await setting;
    await anna.start();
    const verdicts = [await anna.app.lock.judgePin(old), await anna.app.lock.judgePin(next)];
    expect([moment, verdicts.toSorted()]).toEqual([moment, ["real", "wrong"]]);
    expect([null, 6]).toContain(await anna.app.lock.getStoredPinLength());
    if (verdicts[1] === "real") [old, next] = [next, old];
  }
});

test("a wipe that is due happens, though the app is ended before it begins", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  await anna.app.lock.setPIN("111111");
  await anna.app.lock.updatePanicConfig({ autoWipe: true });
  const wiping = anna.app.lock.wipeEverything(800).catch(() => {});
  await until(() => readdirSync(join(anna.folder, "documents")).includes("wipe.json"));
  await anna.kill();
  await wiping;
  await anna.start();
  expect(await anna.app.identity.identity()).toBeNull();
  expect(await anna.app.lock.hasStoredPIN()).toBe(false);
  expect(JSON.stringify(storedItems(anna))).not.toContain(anna.orvelId);
});
