import { beforeEach, expect, test } from "vitest";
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
