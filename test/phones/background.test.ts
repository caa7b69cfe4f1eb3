import { expect, test } from "vitest";
import { SCHEDULED_SENDER_TASK } from "@/notifications/scheduledTask";
import { BG_NOTIFICATION_TASK } from "@/notifications/wakeTask";
import { passUntil } from "./byName";
import { type Phone, startPhone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/** Android runs none of the app's timers while it is in the background: see `clock.ts`. */

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Two who have written to each other, and know each other's mailboxes. */
async function startFriends(relays: Relays): Promise<[Phone, Phone]> {
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await Promise.all([anna.scan(ben), ben.scan(anna)]);
  await anna.app.write(ben.orvelId, "hello");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);
  await ben.app.write(anna.orvelId, "hi");
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 2);
  return [anna, ben];
}

test("a message is stored while the app is in the background", async () => {
  const [anna, ben] = await startFriends(await startRelays());
  await ben.background();
  await anna.app.write(ben.orvelId, "are you there?");
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("are you there?"));
});

test.each([
  ["a push", (ben: Phone) => ben.app.startTask(BG_NOTIFICATION_TASK, { kind: "wakeup" })],
  ["its user", (ben: Phone) => ben.foreground()],
])("an app that couldn't read its identity tries again when %s wakes it", async (_, wake) => {
  const [anna, ben] = await startFriends(await startRelays());
  await ben.background();
  await ben.app.setFault("secureStore.getItem", "fail");
  await ben.app.identity.hydrate();
  expect(await ben.app.identity.identity()).toBeNull();
  await ben.app.setFault("secureStore.getItem", null);
  await anna.app.write(ben.orvelId, "are you there?");
  void wake(ben).catch(() => {}); // goes on after the test
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("are you there?"));
});

test("a push brings the text though all connections have died in the phone's sleep", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await ben.background();
  await ben.app.setTorTroubles({ delayMs: DAY_MS }); // what is on its way never arrives
  await anna.app.write(ben.orvelId, "are you there?");
  void ben.app.startHeadlessTask(await ben.app.MAILBOX_WAKE_TASK()).catch(() => {}); // goes on after the test
  await pause(200);
  await ben.app.setTorTroubles({}); // new circuits are alive
  await passUntil(relays, async () =>
    (await ben.app.texts(anna.orvelId)).includes("are you there?"),
  );
});

test("a text that was written without a network leaves while the app is closed, before the system ends it", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  const { db } = anna.app;
  const hasRest = async () => (await db.countOutboxJobs()) + (await db.loadWakeUps()).size > 0;
  await passUntil(relays, async () => !(await hasRest()));
  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  await anna.app.write(ben.orvelId, "no network here");
  await anna.kill();

  relays.official.spoil("auth:response", { delayMs: 1_000 }); // as through Tor
  const closed = await startPhone({ relays, folder: anna.folder, isIdle: true });
  await closed.background();
  let isOver = false; // from then on the system may end it at any moment
  const task = closed.app.startTask(SCHEDULED_SENDER_TASK, undefined);
  task.then(
    () => {
      isOver = true;
    },
    () => {}, // goes on after the test
  );
  const hasLeft = async () => {
    const text = (await closed.app.db.loadMessagesByChat(ben.orvelId)).at(-1);
    return text?.deliveryStatus === "sent" || text?.deliveryStatus === "delivered";
  };
  await until(async () => isOver || (await hasLeft()));
  expect(await hasLeft()).toBe(true);
});

test("texts that arrive on the return aren't given up for a later one that came first", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await ben.stop();
  const texts = Array.from({ length: 70 }, (_, i) => `text ${i}`);
  for (const text of texts.slice(0, -1)) await anna.app.write(ben.orvelId, text);
  await relays.jump(DAY_MS);
  await anna.isOnline();
  await anna.app.write(ben.orvelId, texts.at(-1) ?? "");

  // The mail of today can be fetched, that of yesterday takes a login.
  relays.official.spoil("mailbox:auth:response", { delayMs: 3_000 });
  const { length } = relays.official.log;
  await ben.start();
  await until(() =>
    relays.official.log.slice(length).some(({ name }) => name === "POST /mailbox/fetch"),
  );
  await pause(300);
  await ben.background();
  await relays.jump(MINUTE_MS);
  await ben.foreground();
  await until(async () => {
    expect((await ben.app.texts(anna.orvelId)).slice(2)).toEqual(texts);
    return true;
  });
});

test("a copied ID is wiped on the return, but not what was copied after it in another app", async () => {
  const ben = await startPhone();
  const leaveAndReturn = async (meanwhile: () => Promise<void>) => {
    await ben.app.copySensitiveText("Ben's ID");
    await ben.background();
    await ben.jump(2 * MINUTE_MS);
    await meanwhile();
    await ben.foreground();
    return ben.app.paste();
  };
  expect(await leaveAndReturn(async () => {})).toBe("");
  expect(await leaveAndReturn(() => ben.app.copyElsewhere("an address"))).toBe("an address");
});

test.each([0, 500])(
  "a wipe counts, though the system ends the app %i ms after it was left",
  async (ms) => {
    const [ben] = await startPhones(await startRelays(), "Ben");
    void ben.app.identity.reset().catch(() => {});
    await ben.background();
    await pause(ms);
    await ben.kill();
    await ben.start();
    expect((await ben.app.identity.identity())?.orvelId).toBeUndefined();
  },
);
