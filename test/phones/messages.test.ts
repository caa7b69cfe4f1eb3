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

test("clocks that are two minutes off change no chat's order, now or after a restart", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.jump(2 * 60_000);
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const written: string[] = [];
  for (let i = 0; i < 6; i++) {
    const [from, to] = i % 2 === 0 ? [anna, ben] : [ben, anna];
    written.push(`${i}`);
    await from.app.write(to.orvelId, `${i}`);
    await to.app.isNewest(from.orvelId, `${i}`);
  }
  const shown = async (phone: typeof anna, peer: typeof anna) =>
    (await phone.app.messages.loadChat(peer.orvelId)).map(({ body }) => body);
  expect([await shown(anna, ben), await shown(ben, anna)]).toEqual([written, written]);
  await Promise.all([anna.restart(), ben.restart()]);
  expect([await shown(anna, ben), await shown(ben, anna)]).toEqual([written, written]);
});
