import { expect, test } from "vitest";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

test("behind the duress PIN there is another phone, and the real one goes on after it", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await anna.app.write(ben.orvelId, "before");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);

  const sending = anna.app.write(ben.orvelId, "on its way").catch(() => {});
  await anna.app.setDuress(true);
  await sending;
  const decoy = (await anna.app.identity.identity())?.orvelId;
  const [contact] = await anna.app.contacts.contacts();
  expect(decoy).not.toBe(anna.orvelId);
  expect(await anna.app.contacts.get(ben.orvelId)).toBeUndefined();
  expect(Object.keys(await anna.app.messages.previews())).toHaveLength(5);
  await anna.app.write(contact?.orvelId ?? "", "to nobody");
  await ben.app.write(anna.orvelId, "meanwhile");
  await expect(anna.app.texts(ben.orvelId)).rejects.toThrow("not available");

  const requests = relays.official.log.length;
  await anna.app.setDuress(false);
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("meanwhile"));
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("on its way"));
  expect(await ben.app.texts(anna.orvelId)).toEqual(["before", "on its way", "meanwhile"]);
  expect((await anna.app.identity.identity())?.orvelId).toBe(anna.orvelId);
  expect(JSON.stringify(relays.official.log.slice(requests))).not.toContain(decoy);

  await anna.app.setDuress(true);
  await anna.app.identity.reset(); // a wipe goes on
  await anna.generate("Somebody else");
  expect(await anna.app.db.loadContacts()).toEqual([]);
});
