import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { startPhone } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

test("people on different relays exchange texts and pictures", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  await anna.scan(ben);

  const picture = randomBytes(100_000);
  for (const [from, to] of [
    [anna, ben],
    [ben, anna],
    [anna, ben],
  ] as const) {
    const before = (await to.app.texts(from.orvelId)).length;
    await from.app.write(to.orvelId, "look");
    const uri = `${await from.app.files.documentDirectory()}picture.jpg`;
    await from.app.files.writeBytes(uri, picture);
    await from.app.sendMedia(to.orvelId, [{ uri, type: "image/jpeg" }]);
    await until(async () => (await to.app.texts(from.orvelId)).length === before + 2);
    const opened = await to.app.openMedia(from.orvelId);
    expect(picture.equals(opened.at(-1) ?? picture.subarray(1))).toBe(true);
  }
  expect(await ben.app.texts(anna.orvelId)).toEqual(await anna.app.texts(ben.orvelId));
});
