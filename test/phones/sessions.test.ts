import { expect, test } from "vitest";
import { type Phone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const DAY_MS = 86_400_000;

const seesTexts = (phone: Phone, peer: Phone, texts: readonly string[]) =>
  until(async () => {
    expect((await phone.app.texts(peer.orvelId)).sort()).toEqual([...texts].sort());
    return true;
  });

test("a first envelope that the relay loses costs nothing but the second attempt", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  relays.official.spoil("envelope", { answer: { ok: false, error: "busy" } });
  await expect(anna.app.write(ben.orvelId, "hello")).rejects.toThrow("busy");
  await seesTexts(ben, anna, ["hello"]);
  await ben.app.write(anna.orvelId, "hi");
  await seesTexts(anna, ben, ["hello", "hi"]);
});

test("two who write their first message at the same moment understand each other", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await Promise.all([
    anna.app.contacts.addByOrvelId(ben.orvelId),
    ben.app.contacts.addByOrvelId(anna.orvelId),
  ]);
  const written: string[] = [];
  for (let i = 0; i <= 10; i++) {
    written.push(`Anna ${i}`, `Ben ${i}`);
    await Promise.all([
      anna.app.write(ben.orvelId, `Anna ${i}`),
      ben.app.write(anna.orvelId, `Ben ${i}`),
    ]);
  }
  await seesTexts(anna, ben, written);
  await seesTexts(ben, anna, written);
});

test("first messages that waited for days are read, though the prekeys are replaced first", async () => {
  const relays = await startRelays();
  const [ben, ...strangers] = await startPhones(relays, "Ben", "Anna", "Carl", "Dora");
  await ben.stop();
  for (const stranger of strangers) {
    await stranger.app.contacts.addByOrvelId(ben.orvelId);
    await stranger.app.write(ben.orvelId, "do you remember me?");
  }
  await relays.jump(8 * DAY_MS);
  const uploads = () => relays.official.log.filter(({ name }) => name === "prekeys:upload").length;
  const before = uploads();
  await ben.start();
  await until(() => uploads() > before);
  for (const stranger of strangers) await seesTexts(ben, stranger, ["do you remember me?"]);
  for (const stranger of strangers) {
    expect((await ben.app.contacts.get(stranger.orvelId))?.pending).toBe(true);
    await ben.app.write(stranger.orvelId, "of course");
    await seesTexts(stranger, ben, ["do you remember me?", "of course"]);
  }
});

test("what is written before a lost session is noticed arrives all the same, on whichever phone it was", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.write(ben.orvelId, "hello");
  await seesTexts(ben, anna, ["hello"]);
  await ben.app.write(anna.orvelId, "hello");
  const known = ["hello", "hello"];
  for (const [loser, peer] of [
    [anna, ben],
    [ben, anna],
  ] as const) {
    await seesTexts(loser, peer, known);
    for (let i = 0; i < 2; i++) await relays.jump(40_000); // once a minute a session is opened anew
    await loser.restart();
    await loser.isOnline();
    await loser.app.db.deleteAllSessions(peer.orvelId); // as when the phone is a new one
    for (let n = 1; n <= 4; n++) {
      known.push(`${n} for ${loser.orvelId}`);
      await peer.app.write(loser.orvelId, known.at(-1) ?? "");
    }
    await seesTexts(loser, peer, known);
  }
});

test("a first message is answered with a name, though the phone dies as soon as it has read it", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.write(ben.orvelId, "hello");
  await until(async () => (await ben.app.texts(anna.orvelId)).length > 0);
  await ben.kill();
  await ben.start();
  await until(async () => (await anna.app.contacts.get(ben.orvelId))?.name === "Ben");
});
