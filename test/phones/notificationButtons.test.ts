import { expect, test } from "vitest";
import { categoriesIn } from "@/notifications/push/channels";
import { parseNotificationData } from "@/notifications/push/data";
import type { TrayItem } from "@/platform/notifications/index.node";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const UNSENT = "Your reply wasn't sent.";

const chatOf = ({ data }: TrayItem): string | undefined => {
  const { channelId, groupId, fromOrvelId } = parseNotificationData(data);
  return channelId ?? groupId ?? fromOrvelId;
};

test("no notification does or tells what the app itself wouldn't", async () => {
  const relays = await startRelays();
  const [anna, ben, sam, carl] = await startPhones(relays, "Anna", "Ben", "Sam", "Carl");
  await Promise.all([anna.scan(ben), ben.scan(anna), sam.scan(anna), carl.scan(anna)]);
  await anna.scan(carl);
  const climbing = await ben.app.makeGroup("Climbing", [anna.orvelId]);
  const choir = await ben.app.makeGroup("Choir", [anna.orvelId]);
  await until(async () => (await anna.app.groups.groups()).length === 2);
  await ben.app.write(anna.orvelId, "hello");
  await sam.app.write(anna.orvelId, "where are you?");
  await carl.app.write(anna.orvelId, "hello");
  await anna.app.push.showChannelPostNotification("news", "News", "A post");

  const kinds = [
    { of: "contact", chat: ben.orvelId, hasButtons: true, isAnswered: true },
    { of: "stranger", chat: sam.orvelId, hasButtons: false, isAnswered: false },
    { of: "blocked", chat: carl.orvelId, hasButtons: true, isAnswered: false },
    { of: "group", chat: climbing, hasButtons: true, isAnswered: true },
    { of: "group without her", chat: choir, hasButtons: true, isAnswered: false },
    { of: "channel", chat: "news", hasButtons: false, isAnswered: false },
  ];
  const shownOf = (chat: string) => anna.tray.items.find((item) => chatOf(item) === chat);
  await until(() => kinds.every(({ chat }) => shownOf(chat)));
  const cases = kinds.map((kind) => ({ ...kind, item: shownOf(kind.chat) }));
  for (const { of, item, hasButtons } of cases) {
    expect(item?.category, of).toBe(hasButtons ? "corvane-message" : undefined);
  }
  await anna.app.contacts.setBlocked(carl.orvelId, true);
  await ben.app.groups.removeMember(choir, anna.orvelId);
  await until(() => !shownOf(carl.orvelId) && !shownOf(choir));

  // Each is pressed all the same: a phone may be slow to take it away.
  const states: Record<string, () => Promise<unknown>> = {
    open: () => anna.start(),
    closed: () => anna.kill(),
    locked: async () => {
      await anna.start();
      await anna.app.lock.setPIN("123456");
      await anna.app.preferences.set("appLockEnabled", true);
      await anna.restart();
    },
  };
  for (const [state, enter] of Object.entries(states)) {
    await enter();
    for (const { of, chat, item, isAnswered } of cases) {
      if (state === "closed") await anna.kill();
      const text = `${state}, ${of}`;
      await anna.press(item, "REPLY", text);
      if (of === "channel") continue; // has no chat
      if (isAnswered) await until(async () => (await anna.app.texts(chat)).includes(text));
      else await until(() => shownOf(chat)?.body === UNSENT);
      await anna.app.push.dismissNotificationsForChat(chat);
    }
  }

  const unread = await anna.app.messages.unreadCounts();
  const buttons = Object.values(categoriesIn((key) => key)).flat();
  await anna.app.lock.showDecoy();
  for (const { of, item } of cases) {
    for (const { id } of buttons) await anna.press(item, id, `decoy, ${of}`);
    await anna.press(item);
  }
  expect(anna.tray).toEqual({ items: [], badge: 0 });
  await anna.app.lock.showReal();
  expect(await anna.app.messages.unreadCounts()).toEqual(unread);

  for (const { of, chat, isAnswered } of cases) {
    const answers = (await anna.app.texts(chat)).filter((body) => body.endsWith(`, ${of}`));
    expect(answers, of).toEqual(isAnswered ? Object.keys(states).map((s) => `${s}, ${of}`) : []);
  }
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("locked, contact"));
});

test("words that are hidden from now on go from the notifications that show them", async () => {
  const [anna, ben] = await startPhones(await startRelays(), "Anna", "Ben");
  await Promise.all([anna.scan(ben), ben.scan(anna)]);
  await anna.app.preferences.set("notifPreview", true);
  await ben.app.write(anna.orvelId, "the bridge, at 8");
  await until(() => anna.tray.items.some(({ body }) => body.includes("bridge")));
  await anna.app.preferences.set("notifPreview", false);
  await until(() => anna.tray.items.length === 0);
});
