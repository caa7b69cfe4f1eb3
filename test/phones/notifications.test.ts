import { expect, test } from "vitest";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const DAY_MS = 86_400_000;
/** The phone knows its icons by their names. */
const NO_LOOK = { title: "", picture: "" };

test("a muted chat notifies for a keyword alone, and an app in disguise says nothing of a message", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await ben.app.preferences.set("notifPreview", true);
  await ben.app.contacts.muteContact(anna.orvelId, true);

  await anna.app.write(ben.orvelId, "lunch?");
  await anna.app.write(ben.orvelId, "this is URGENTE");
  await until(() => ben.tray.items.length > 0);
  expect(ben.tray).toMatchObject({
    badge: 2,
    items: [{ title: "Corvane · Anna", body: "this is URGENTE ● E2EE" }],
  });

  await ben.app.messages.markRead(anna.orvelId);
  await until(() => ben.tray.items.length === 0 && ben.tray.badge === 0);
  await ben.app.contacts.muteContact(anna.orvelId, false);
  await ben.app.launcherIcon.set("Calculator", NO_LOOK);
  await anna.app.write(ben.orvelId, "secret");
  await until(() => ben.tray.items.length > 0);
  expect(ben.tray.items).toMatchObject([{ title: "New message", body: "" }]);
});

test("a closed app fetches its mail when it is woken, and does what its notifications are asked", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await ben.app.messages.setChatEphemeralTimer(anna.orvelId, 60);
  await anna.app.write(ben.orvelId, "are you there?");
  await until(() => ben.tray.items.length === 1);
  await ben.kill();
  await anna.app.write(ben.orvelId, "hello?");
  await ben.start({ kind: "wakeup" });
  await until(() => ben.tray.items.length === 2);

  await ben.kill();
  await ben.press(ben.tray.items[0], "REPLY", " on my way ");
  const answer = await until(async () =>
    (await anna.app.db.loadMessagesByChat(ben.orvelId)).find(({ body }) => body === "on my way"),
  );
  expect(answer.expiresAt).toBeGreaterThan(0); // the chat's timer holds there too
  await until(() => ben.tray.items.length === 1);

  await ben.kill();
  await ben.press(ben.tray.items[0], "MARK_READ");
  await until(() => ben.tray.items.length === 0 && ben.tray.badge === 0);

  await anna.app.write(ben.orvelId, "see you");
  await until(() => ben.tray.items.length === 1);
  await ben.kill();
  await ben.press(ben.tray.items[0]);
  const opened: unknown[] = [];
  await ben.app.push.setNotificationOpenChatHandler((target) => void opened.push(target));
  await until(() => opened.length > 0);
  expect(opened).toEqual([{ orvelId: anna.orvelId }]);
});

test("what was shown for one profile goes with it, and never answers in another's name", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.write(ben.orvelId, "hello");
  const [pressed] = await until(() => ben.tray.items.length === 1 && ben.tray.items);

  await ben.app.identity.switchSlot(await ben.app.identity.createSlot());
  expect(ben.tray.items).toEqual([]);
  await ben.scan(anna); // known to both profiles
  await ben.press(pressed, "REPLY", "who am I?"); // just before it went
  await ben.press(pressed, "MARK_READ");
  await ben.app.write(anna.orvelId, "from my other profile");
  await until(async () => (await anna.app.contacts.contacts()).length === 2);
  expect(await ben.app.texts(anna.orvelId)).toEqual(["from my other profile"]);
  await ben.scan(anna);
  await anna.app.write((await ben.app.identity.identity())?.orvelId ?? "", "and now?");
  await until(() => ben.tray.items.length === 1);

  await ben.app.setDuress(true);
  expect(ben.tray).toEqual({ items: [], badge: 0 });
});

test("a message wakes an app in disguise that has been closed for days, but nobody who has said no", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.write(ben.orvelId, "hello");
  await until(() => ben.tray.items.length === 1);
  await ben.app.push.dismissNotificationsForChat(anna.orvelId);

  await ben.app.installDistributors("io.heckel.ntfy");
  await ben.app.unifiedPushChoice.chooseDistributor("io.heckel.ntfy", String);
  const told = () =>
    relays.official.log
      .filter(({ name }) => name === "mailbox:push:endpoint")
      .map(({ body }) => body as { mailboxId: string; endpoint: string | null });
  const boundMailboxes = () => new Set(told().map(({ mailboxId }) => mailboxId)).size;
  await until(() => boundMailboxes() === 8); // today, and a week ahead
  await ben.app.preferences.set("notifPreview", true);
  await ben.app.launcherIcon.set("Calculator", NO_LOOK);
  await ben.stop();
  relays.official.spoil("mailbox:auth:response", { delayMs: 1_000 }); // a text can be faster
  await relays.jump(2 * DAY_MS);
  await anna.isOnline();

  await anna.app.write(ben.orvelId, "are you there?");
  await until(() => ben.tray.items.length > 0);
  expect(ben.tray.items).toMatchObject([{ title: "New message", body: "" }]);

  await until(() => boundMailboxes() === 10); // two days later
  await ben.app.unifiedPushChoice.leaveDistributor();
  expect(told().filter(({ endpoint }) => endpoint === null)).toHaveLength(8);
  await ben.stop();
  await anna.app.write(ben.orvelId, "and now?");
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  expect(ben.tray.items).toHaveLength(1);
});
