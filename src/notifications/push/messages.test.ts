/*
 * Saves messages, has them notified of and reads the tray, to check how many stay for each chat
 * and which ones. Up to five texts remain for a sender or group, and other chats keep theirs. Two
 * tests disturb the order of events: one lets a notification appear after its reason has gone, the
 * other puts the clock back.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { saveMessage, setMessageDeleted } from "@/db/local";
import { notifications, readTray } from "@/platform/notifications/index.node";
import { phoneFolder } from "@/platform/storage/phoneFolder.node";
import { usePreferences } from "@/store/preferences";
import type { Group } from "@/types/group";
import { dismissNotificationsOfGone, showIncomingNotifications } from "./messages";
import { setActiveChatNotificationId } from "./openChat";

const ANNA = "04H-MASW-9NF6";
/**
 * Runs on through all tests, so that no message id is used twice.
 */
let count = 0;

/** Stored, as whatever is notified of. */
async function arrive(
  senderId: string,
  texts: readonly string[],
  group: Pick<Group, "id" | "name"> | null = null,
) {
  const chatId = group?.id ?? senderId;
  const arrivals = texts.map((text) => {
    const id = `m${count++}`;
    return {
      text,
      message: { id, chatId, direction: "in", body: text, createdAt: count } as const,
    };
  });
  // Has to come before notifying: a message that isn't stored would look like one that is gone.
  for (const { message } of arrivals) await saveMessage(message);
  await showIncomingNotifications(senderId, senderId === ANNA ? "Anna" : "Ben", arrivals, group);
}
const bodies = () => readTray(phoneFolder()).items.map(({ body }) => body.replace(" ● E2EE", ""));

beforeEach(async () => {
  await usePreferences.getState().hydrate();
  usePreferences.setState({ notifPreview: true });
  setActiveChatNotificationId(null);
  await notifications.dismissAll();
});

test("whoever writes much hides nobody else's notifications", async () => {
  await arrive("BEN", ["hello"]);
  const texts = Array.from({ length: 30 }, (_, i) => `text ${i}`);
  await arrive(ANNA, texts);
  // Anna's 30 texts are cut to `text 25` to `text 29`, while Ben's older one stays.
  expect(bodies()).toEqual(["hello", ...texts.slice(-5)]);
  await arrive(ANNA, ["one more"]);
  expect(bodies()).toEqual(["hello", ...texts.slice(-4), "one more"]);
});

test("of a group's texts that come at once only the newest are ever shown", async () => {
  const show = vi.spyOn(notifications, "show");
  const texts = Array.from({ length: 100 }, (_, i) => `text ${i}`);
  await arrive(ANNA, texts, { id: "group_a", name: "Chess" });
  expect(bodies()).toEqual(texts.slice(-5).map((text) => `Anna: ${text}`));
  // Five calls for 100 texts: the other 95 were dropped beforehand, not shown and then removed.
  expect(show).toHaveBeenCalledTimes(5);
});

test.each<[string, () => Promise<void> | void]>([
  ["opened", () => setActiveChatNotificationId(ANNA)],
  ["emptied by its author", () => setMessageDeleted(`m${count - 1}`)],
])("a chat that is %s before the phone shows its notification leaves none", async (_, change) => {
  // Shown before `show` is replaced, so the one held back is Anna's.
  await arrive("BEN", ["hello"]);
  const { show } = notifications;
  let appear = async () => {};
  vi.spyOn(notifications, "show").mockImplementationOnce(async (notification) => {
    // Holds the notification back while reporting success, as a phone does that displays it late.
    appear = () => show(notification);
  });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await arrive(ANNA, ["are you there?"]);
  await change();
  // Finds nothing of Anna's in the tray yet, so this pass can't remove what appears next.
  await dismissNotificationsOfGone();
  await appear();
  expect(bodies()).toEqual(["hello", "are you there?"]);
  // Lets the delayed check run, which looks at the tray once more.
  await vi.advanceTimersByTimeAsync(1_000);
  vi.useRealTimers();
  await expect.poll(bodies).toEqual(["hello"]);
});

test("once the clock was put back, new notifications still take the place of older ones", async () => {
  const texts = Array.from({ length: 5 }, (_, i) => `text ${i}`);
  await arrive(ANNA, texts);
  // An hour back, ids made from the time alone would sort the new texts before the old ones, and
  // trimming would remove the wrong ones.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3_600_000 });
  for (const text of ["new", "newer"]) await arrive(ANNA, [text]);
  vi.useRealTimers();
  // Five in all: `text 0` and `text 1` have made room for the two new ones.
  expect(bodies()).toEqual([...texts.slice(2), "new", "newer"]);
});
