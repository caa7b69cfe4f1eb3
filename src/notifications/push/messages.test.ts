import { beforeEach, expect, test, vi } from "vitest";
import { notifications, readTray } from "@/platform/notifications/index.node";
import { phoneFolder } from "@/platform/storage/phoneFolder.node";
import { usePreferences } from "@/store/preferences";
import { showIncomingNotification, showIncomingNotifications } from "./messages";

const ANNA = "04H-MASW-9NF6";
const bodies = () => readTray(phoneFolder()).items.map(({ body }) => body.replace(" ● E2EE", ""));

beforeEach(async () => {
  await usePreferences.getState().hydrate();
  usePreferences.setState({ notifPreview: true });
  await notifications.dismissAll();
});

test("whoever writes much hides nobody else's notifications", async () => {
  await showIncomingNotification("BEN", "Ben", "hello", false);
  const texts = Array.from({ length: 30 }, (_, i) => `text ${i}`);
  await showIncomingNotifications(ANNA, "Anna", texts);
  expect(bodies()).toEqual(["hello", ...texts.slice(-5)]);
  await showIncomingNotification(ANNA, "Anna", "one more", false);
  expect(bodies()).toEqual(["hello", ...texts.slice(-4), "one more"]);
});

test("of a group's texts that come at once only the newest are ever shown", async () => {
  const show = vi.spyOn(notifications, "show");
  const texts = Array.from({ length: 100 }, (_, i) => `text ${i}`);
  await showIncomingNotifications(ANNA, "Anna", texts, { id: "group_a", name: "Chess" });
  expect(bodies()).toEqual(texts.slice(-5).map((text) => `Anna: ${text}`));
  expect(show).toHaveBeenCalledTimes(5);
});

test("once the clock was put back, new notifications still take the place of older ones", async () => {
  const texts = Array.from({ length: 5 }, (_, i) => `text ${i}`);
  await showIncomingNotifications(ANNA, "Anna", texts);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3_600_000 });
  for (const text of ["new", "newer"]) await showIncomingNotification(ANNA, "Anna", text, false);
  vi.useRealTimers();
  expect(bodies()).toEqual([...texts.slice(2), "new", "newer"]);
});
