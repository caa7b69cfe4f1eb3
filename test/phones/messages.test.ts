import { expect, test } from "vitest";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const DAY_MS = 86_400_000;

test("two phones talk: at once, after days without power, and after a lost network", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  const written: string[] = [];
  const write = async (from: typeof anna, to: typeof anna, text: string) => {
    written.push(text);
    await from.app.write(to.orvelId, text);
  };
  const areRead = () =>
    until(async () => {
      expect(await ben.app.texts(anna.orvelId)).toEqual(written);
      expect(await anna.app.texts(ben.orvelId)).toEqual(written);
      return true;
    });

  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await write(anna, ben, "hello");
  await areRead();
  await write(ben, anna, "hi");
  await areRead();

  await ben.stop();
  await relays.jump(8 * DAY_MS);
  await anna.isOnline();
  await write(anna, ben, "where are you?");
  await ben.start();
  await areRead();

  await ben.cut();
  await until(async () => !(await ben.app.connection.online()));
  await write(ben, anna, "in the mountains");
  await ben.restore();
  await areRead();
});
