import { expect, test } from "vitest";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

test("two phones talk", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.write(ben.orvelId, "hello");
  await until(async () => (await ben.app.texts(anna.orvelId)).length);
  expect(await ben.app.texts(anna.orvelId)).toEqual(["hello"]);
  await ben.app.write(anna.orvelId, "hi");
  await until(async () => (await anna.app.texts(ben.orvelId)).length > 1);
  expect(await anna.app.texts(ben.orvelId)).toEqual(["hello", "hi"]);
});
