import { expect, test } from "vitest";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const MINUTE_MS = 60_000;

test("a first message waits for someone who is off, and its sender sees how far it has come", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await ben.app.preferences.set("readReceipts", true);
  await ben.stop();
  const isShownAs = (status: string) =>
    until(async () => {
      const [bubble] = await anna.app.messages.loadChat(ben.orvelId);
      const [stored] = await anna.app.db.loadMessagesByChat(ben.orvelId);
      return bubble?.deliveryStatus === status && stored?.deliveryStatus === status;
    });

  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  await anna.app.write(ben.orvelId, "are you there?");
  await isShownAs("pending");
  await anna.restore();
  await isShownAs("sent");

  await relays.jump(10 * MINUTE_MS);
  await ben.start();
  await until(async () => (await ben.app.texts(anna.orvelId)).length > 0);
  expect(await ben.app.texts(anna.orvelId)).toEqual(["are you there?"]);
  expect((await ben.app.contacts.get(anna.orvelId))?.pending).toBe(true);
  await isShownAs("delivered");
  await ben.isOnline();
  await ben.app.openChat(anna.orvelId);
  await isShownAs("read");
});

test("a stranger's text is shown soon after a look-up that has failed", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  relays.official.spoil("GET /identity/:id", { status: 503 });
  await anna.app.write(ben.orvelId, "hello");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);
  await until(async () => {
    const [bubble] = await anna.app.db.loadMessagesByChat(ben.orvelId);
    return bubble?.deliveryStatus === "delivered";
  });
});

test("two who have read each other's codes without a network hear each other once they have one", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  for (const phone of [anna, ben]) {
    await phone.cut();
    await until(async () => !(await phone.app.client.isConnected()));
  }
  await Promise.all([anna.scan(ben), ben.scan(anna)]);
  await ben.restore();
  await until(async () => (await ben.app.db.countOutboxJobs()) === 0); // she hears of him first
  await anna.restore();
  await until(() => ben.app.knowsMailboxes(anna.orvelId));
  await ben.app.write(anna.orvelId, "hello");
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("hello"));
});
