import { expect, test } from "vitest";
import { passPatience, passUntil, withholdMailbox } from "./byName";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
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
  await until(() => ben.tray.items[0]?.body === "Your reply wasn't sent.");
  await ben.press(pressed, "MARK_READ");
  await ben.app.write(anna.orvelId, "from my other profile");
  await until(async () => (await anna.app.contacts.contacts()).length === 2);
  expect(await ben.app.texts(anna.orvelId)).toEqual(["from my other profile"]);
  await ben.scan(anna);
  await anna.app.write((await ben.app.identity.identity())?.orvelId ?? "", "and now?");
  await until(() => ben.tray.items.length === 2);

  await ben.app.setDuress(true);
  expect(ben.tray).toEqual({ items: [], badge: 0 });
});

/** What a relay was told of where to wake a phone. */
const endpointsTold = ({ official }: Relays) =>
  official.log
    .filter(({ name }) => name === "mailbox:push:endpoint")
    .map(({ body }) => body as { mailboxId: string; endpoint: string | null });

const boundMailboxes = (relays: Relays): number =>
  new Set(endpointsTold(relays).map(({ mailboxId }) => mailboxId)).size;

async function letItBeWoken(relays: Relays, phone: Phone): Promise<void> {
  await until(async () => !(await phone.app.isToldRootInUse())); // that would be as many again
  await phone.restart(); // the login before may still have named those
  await phone.isOnline();
  const { app } = phone;
  await app.installDistributors("io.heckel.ntfy");
  await app.unifiedPushChoice.chooseDistributor("io.heckel.ntfy", String);
  await until(() => boundMailboxes(relays) >= 8); // today, and a week ahead
}

test.each(["to its mailbox", "by name"])(
  "a message %s wakes an app in disguise that has been closed for days, but nobody who has said no",
  async (way) => {
    const relays = await startRelays();
    const [anna, ben] = await startPhones(relays, "Anna", "Ben");
    await anna.scan(ben);
    await ben.scan(anna);
    await anna.app.write(ben.orvelId, "hello");
    await until(() => ben.tray.items.length === 1);
    await ben.app.push.dismissNotificationsForChat(anna.orvelId);

    await letItBeWoken(relays, ben);
    await ben.app.preferences.set("notifPreview", true);
    await ben.app.launcherIcon.set("Calculator", NO_LOOK);
    await ben.stop();
    await relays.jump(2 * DAY_MS);

    if (way === "by name") {
      const letMailboxesIn = await withholdMailbox(relays, anna);
      await ben.kill(); // something that was sent before may have woken it
      await anna.app.write(ben.orvelId, "are you there?").catch(() => {});
      await passPatience(relays);
      await passUntil(relays, async () => (await anna.app.db.countOutboxJobs()) === 0);
      relays.official.spoil("envelope:mb", { answer: { ok: false, error: "busy" } });
      letMailboxesIn();
    } else {
      await anna.restart();
      await anna.hasMailbox();
      await anna.app.write(ben.orvelId, "are you there?");
    }
    await passUntil(relays, () => ben.tray.items.length > 0);
    expect(ben.tray.items).toMatchObject([{ title: "New message", body: "" }]);

    await until(() => boundMailboxes(relays) >= 10); // two days later
    await ben.app.unifiedPushChoice.leaveDistributor();
    expect(endpointsTold(relays).filter(({ endpoint }) => endpoint === null)).not.toHaveLength(0);
    await ben.stop();
    await anna.app.write(ben.orvelId, "and now?");
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    expect(ben.tray.items).toHaveLength(1);
  },
);

test("a woken app isn't done before it has reached its relay", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await letItBeWoken(relays, ben);
  await ben.stop();
  await anna.hasMailbox();
  relays.official.spoil("POST /mailbox/fetch", { dropped: true });
  relays.official.spoil("mailbox:auth:response", { dropped: true });
  await anna.app.write(ben.orvelId, "are you there?");
  await passUntil(relays, () => ben.tray.items.length > 0);
});

test("mail for a profile that nobody opens doesn't keep the phone from being woken", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  const first = await ben.app.db.getActiveDbSlot();
  await ben.app.identity.switchSlot(await ben.app.identity.createSlot());
  await ben.isOnline();
  const second = (await ben.app.identity.identity())?.orvelId ?? "";
  await ben.scan(anna);
  await ben.app.write(anna.orvelId, "from my other profile");
  await until(async () => (await anna.app.texts(second)).length > 0);
  await anna.app.contacts.acceptContact(second);
  await ben.app.identity.switchSlot(first);
  await ben.isOnline();
  await letItBeWoken(relays, ben);
  await anna.hasMailbox();
  await anna.app.write(second, "are you there?");

  await relays.jump(32 * DAY_MS);
  await until(() => boundMailboxes(relays) >= 16);
  await ben.stop();
  await relays.jump(2 * DAY_MS);
  await anna.restart();
  await anna.hasMailbox();
  await anna.app.write(ben.orvelId, "hello");
  await until(() => ben.tray.items.length > 0);
});
