import { expect, test } from "vitest";
import { startPhones } from "./phone";
import { startRelays } from "./relays";

test("up", async () => {
  const relays = await startRelays();
  const at = Date.now();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  console.log(Date.now() - at);
  expect(await anna.app.identity.displayName()).toBe("Anna");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  expect(await anna.app.contacts.contacts()).toMatchObject([{ orvelId: ben.orvelId }]);
});
