import { expect, test } from "vitest";
import { startPhone } from "./phone";

test("starting over after a lost database key deletes that profile and no other", async () => {
  const anna = await startPhone({ name: "Anna" });
  await anna.app.profiles.hydrate();
  const work = await anna.app.profiles.createProfile("Work", "#3b82f6");
  await anna.app.profiles.switchProfile(work.slotId);
  await anna.app.secureStore.deleteItem(`orvel.${work.slotId}.dbEncKey.b64`);

  await anna.restart();
  expect(await anna.app.boot()).toBe("locked");
  expect(await anna.app.startOver()).toBe(true);
  expect(await anna.app.boot()).toBe("ready"); // as the app's next window asks
  expect(await anna.app.identity.identity()).toBeNull();

  await anna.restart();
  expect(await anna.app.boot()).toBe("ready");
  await anna.app.profiles.hydrate();
  await anna.app.profiles.switchProfile("self");
  expect(await anna.app.identity.displayName()).toBe("Anna");
  expect((await anna.app.identity.identity())?.orvelId).toBe(anna.orvelId);
});

test("nor one that the key store has forgotten along with that key", async () => {
  const anna = await startPhone({ name: "Anna" });
  const work = await anna.app.profiles.createProfile("Work", "#3b82f6");
  for (const item of ["dbEncKey.b64", "slotsList", "profiles.v1"]) {
    await anna.app.secureStore.deleteItem(`orvel.${item}`);
  }

  await anna.restart();
  expect(await anna.app.boot()).toBe("locked");
  expect(await anna.app.startOver()).toBe(true);
  await anna.generate("Anna again");
  await anna.restart();
  await anna.app.profiles.hydrate();
  await anna.app.profiles.switchProfile(work.slotId);
  expect(await anna.app.identity.displayName()).toBe("Work");
  expect((await anna.app.identity.identity())?.orvelId).toBe(work.orvelId);
});
