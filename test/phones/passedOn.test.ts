import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/** What a modified app does with what others have sealed for it. */

const hears = (reader: Phone, writer: Phone, text: string) =>
  until(async () => (await reader.app.texts(writer.orvelId)).includes(text));

async function meet(one: Phone, other: Phone): Promise<void> {
  await one.scan(other);
  await other.scan(one);
  await one.app.write(other.orvelId, "hello");
  await hears(other, one, "hello");
  await other.app.write(one.orvelId, "hi");
  await hears(one, other, "hi");
}

/** Three friends. One of them passes on what he gets. */
async function startStory(relays: Relays): Promise<[anna: Phone, carla: Phone, mallory: Phone]> {
  const phones = await startPhones(relays, "Anna", "Carla", "Mallory");
  const [anna, carla, mallory] = phones;
  await mallory.app.keepSealed();
  await meet(anna, carla);
  await meet(anna, mallory);
  await meet(carla, mallory);
  for (const { app } of phones) await until(async () => (await app.db.countOutboxJobs()) === 0);
  return phones;
}

test.each([
  ["a friend", false],
  ["somebody blocked", true],
])("%s who passes on what he gets doesn't come between two others", async (_, isBlocked) => {
  const relays = await startRelays();
  const [anna, carla, mallory] = await startStory(relays);
  if (isBlocked) await carla.app.contacts.setBlocked(mallory.orvelId, true);
  const { log } = relays.official;
  const openings = () => log.filter(({ name }) => name === "prekeys:fetch").length;
  const before = openings();
  for (const text of ["one", "two", "three", "four"]) {
    await anna.app.write(mallory.orvelId, `not ${text}`);
    await hears(mallory, anna, `not ${text}`);
    const acknowledged = () => log.filter(({ name }) => name === "envelope:ack").length;
    const soFar = acknowledged();
    expect(await mallory.app.passOn(anna.orvelId, carla.orvelId)).toBe(true);
    await until(() => acknowledged() > soFar);
    for (const [writer, reader] of [
      [anna, carla],
      [carla, anna],
    ] as const) {
      await writer.app.write(reader.orvelId, text);
      await hears(reader, writer, text);
    }
    await relays.jump(5_000);
  }
  expect(openings()).toBe(before); // nobody believes in a lost session
});

test("a call that is passed on doesn't ring", async () => {
  const relays = await startRelays();
  const [anna, carla, mallory] = await startStory(relays);
  await anna.app.write(carla.orvelId, "sealed and signed");
  await until(async () => (await carla.app.contacts.get(anna.orvelId))?.provenSigningKeyB64);
  await anna.app.startCall(mallory.orvelId, "audio");
  await until(async () => (await mallory.app.call.status()) === "incoming-ringing");
  const { log } = relays.official;
  expect(await mallory.app.passOnCall(anna.orvelId, carla.orvelId)).toBe(true);
  await until(() => log.some(({ name }) => name === "call:invite:v2"));
  await pause(200);
  expect(await carla.app.call.status()).toBe("idle");
});

test("what an older app writes after its storage went back is read, though it names nobody", async () => {
  const relays = await startRelays();
  const [anna, carla] = await startPhones(relays, "Anna", "Carla");
  const startOlderApp = async () => {
    await anna.stop();
    await anna.cut();
    await anna.start();
    await anna.app.nameNoRecipients();
    await anna.restore();
    await anna.hasMailbox();
  };
  const namesRecipients = async () =>
    (await carla.app.contacts.get(anna.orvelId))?.caps?.includes("names-recipient") === true;
  await startOlderApp();
  await meet(anna, carla);
  await anna.stop();
  const copy = anna.copyStorage();
  await anna.start();
  await until(namesRecipients);
  for (const [writer, reader, text] of [
    [anna, carla, "with another key"],
    [carla, anna, "with another key, too"],
    [anna, carla, "with a third one"],
  ] as const) {
    await writer.app.write(reader.orvelId, text);
    await hears(reader, writer, text);
  }
  await relays.jump(50_000);
  await anna.stop();
  anna.changeStorage(copy);
  await startOlderApp();
  await anna.app.write(carla.orvelId, "read me");
  await until(async () => {
    await relays.jump(10_000); // requests are a minute apart
    return (await carla.app.texts(anna.orvelId)).includes("read me");
  });
  expect(await namesRecipients()).toBe(false);
});
