/*
 * Drives the call notifications against the phone's simulated tray and reads back what is left
 * there. The tests share the tray, the preferences and the module's memory of calls that were
 * dealt with, so the first two are reset around each test, and the last is kept apart by using
 * different call ids.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { saveContact } from "@/db/local";
import { moveApp } from "@/platform/appState/index.node";
import { notifications, readTray } from "@/platform/notifications/index.node";
import { phoneFolder } from "@/platform/storage/phoneFolder.node";
import { usePreferences } from "@/store/preferences";
import {
  dismissIncomingCallNotification,
  hideIncomingCallNotification,
  showIncomingCallNotification,
  showMissedCallNotification,
} from "./calls";
import { dismissNotificationsForChat } from "./messages";
import { showCriticalSecurityNotification } from "./security";

const ANNA = "04H-MASW-9NF6";
const titles = () => readTray(phoneFolder()).items.map(({ title }) => title);
const ring = (isWanted?: () => boolean) =>
  showIncomingCallNotification(ANNA, "Anna", true, "call 1", isWanted);

beforeEach(async () => {
  await usePreferences.getState().hydrate();
  moveApp("background");
});
afterEach(async () => {
  // Comes first, so that a test that fails midway leaves no faked clock to the next one.
  vi.useRealTimers();
  moveApp("active");
  await notifications.dismissAll();
  usePreferences.setState(usePreferences.getInitialState());
});

test("a call rings only while its page doesn't, and not once it has been dealt with", async () => {
  // Only the date is faked: timers still run, while the 90 seconds of suppression can be skipped.
  vi.useFakeTimers({ toFake: ["Date"] });
  await ring(() => false);
  expect(titles()).toEqual([]);
  await ring();
  await ring();
  // Two rings give one entry, as the notification's id is made from the call's id.
  expect(titles()).toEqual(["Corvane · 📹 Anna"]);
  await hideIncomingCallNotification("call 1"); // the user has a look, and leaves again
  expect(titles()).toEqual([]);
  await ring();
  expect(titles()).toHaveLength(1);

  await dismissIncomingCallNotification("call 1");
  vi.setSystemTime(Date.now() + 89_000);
  // At 89 s the call is still suppressed, so the end stays at 90 s. Were it extended, the ring at
  // 91 s below would show nothing.
  await dismissIncomingCallNotification("call 1"); // doesn't silence it for longer
  await ring();
  expect(titles()).toEqual([]);
  vi.setSystemTime(Date.now() + 2_000);
  await ring();
  expect(titles()).toHaveLength(1);
});

test("a call that ends while the phone takes its notification leaves none", async () => {
  const { show } = notifications;
  // Dismisses before the real `show` runs, so there is nothing to take away yet. The notification
  // then appears, and has to be removed by the later check, hence the polling.
  vi.spyOn(notifications, "show").mockImplementationOnce(async (notification) => {
    await dismissIncomingCallNotification("call 2");
    await show(notification);
  });
  await showIncomingCallNotification(ANNA, "Anna", true, "call 2");
  await expect.poll(titles).toEqual([]);
});

test("of a caller's missed calls the last one is shown", async () => {
  // The id holds the caller and not the call, so the second replaces the first.
  for (const call of ["call 1", "call 2"]) await showMissedCallNotification(ANNA, "Anna", call);
  expect(readTray(phoneFolder()).items).toMatchObject([{ data: { callId: "call 2" } }]);
});

test("a muted contact's missed call stays silent, a changed key never does", async () => {
  const miss = () => showMissedCallNotification(ANNA, "Anna", "call 2");
  const anna = { orvelId: ANNA, publicKeyB64: "", name: "Anna", verified: false, addedAt: 1 };
  await saveContact({ ...anna, muted: true });
  await miss();
  expect(titles()).toEqual([]);
  await saveContact(anna);
  await miss();
  // The title lacks the name, as it does while `notifPreview` is off.
  expect(titles()).toEqual(["Corvane"]);
  // Empties the tray, so that what follows can come only from the last two calls.
  await dismissNotificationsForChat(ANNA);
  usePreferences.setState({ notifMaster: false });
  await miss();
  await showCriticalSecurityNotification("key_changed");
  expect(readTray(phoneFolder()).items).toMatchObject([
    {
      title: "Corvane · Security",
      body: "A contact's key changed. Re-verify a contact before continuing.",
    },
  ]);
});
