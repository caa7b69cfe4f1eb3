/*
 * Tests the evening summary in two ways: a table drives the pure decideDailySummary, then the
 * later tests let runDailySummary work on the stores, the secure store and the tray of the Node
 * platform. Those begin at 20:00 on a faked date, with no day stored, the summary switched on and
 * one unread message in memory. A posted summary is taken away by a subscription to unreadCounts
 * that nobody can await, so its effect is polled for.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { moveToProfile } from "@/db/profileWork";
import { notifications } from "@/platform/notifications";
import { readTray } from "@/platform/notifications/index.node";
import { phoneFolder } from "@/platform/storage/phoneFolder.node";
import { later, pause } from "@/platform/time/pause";
import "@/start/hookOwners";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { ss } from "@/utils/secureStore";
import { addPeer } from "../../test/fakeRelay";
import { decideDailySummary, runDailySummary } from "./dailySummary";

// Spying keeps the real functions: pause still waits, while later can be silenced and its calls
// read back.
vi.mock("@/platform/time/pause", { spy: true });

const at = (hour: number, minute: number) => new Date(2026, 2, 5, hour, minute);
/**
 * The count is 2 + 1 + 3 = 6: a chat without a name still counts, but the text "4" is no number
 * and drops out.
 */
const EVENING = {
  enabled: true,
  previewOn: true,
  now: at(19, 30),
  lastRunDayKey: "2026-03-04",
  unreadCounts: { ben: 2, unknown: 1, group: 3, odd: "4" },
  nameOf: (id: string) => ({ ben: "Ben", group: "Climbers", twin: "Ben" })[id],
};

test.each([
  ["off", { enabled: false }, null],
  ["a minute early", { now: at(19, 29) }, null],
  ["done today", { lastRunDayKey: "2026-03-05" }, null],
  ["names, most unread first", {}, ["notif.dailySummaryNamesBody", 6, "Climbers", "Ben"]],
  ["no names without previews", { previewOn: false }, ["notif.dailySummaryBody", 6]],
  ["a name once", { unreadCounts: { ben: 1, twin: 1 } }, ["notif.dailySummaryNamesBody", 2, "Ben"]],
  ["nothing unread", { unreadCounts: { ben: 0 } }, ["notif.dailySummaryBody", 0]],
])("%s", (_, change, expected) => {
  const summary = decideDailySummary({ ...EVENING, ...change });
  expect(summary && [summary.key, summary.count, ...summary.names]).toEqual(expected);
});

async function receiveFrom(chatId: string): Promise<void> {
  const text = { id: `to ${chatId}`, chatId, direction: "in", body: "hi" } as const;
  await useMessages.getState().appendReceived({ ...text, createdAt: Date.now() });
}

const shown = () => readTray(phoneFolder()).items.map(({ title, body }) => `${title}: ${body}`);

beforeEach(async () => {
  vi.mocked(later).mockReturnValue(); // the look after a second would stand in for all others
  // Only the date is faked, because pause and waitFor need timers that really run.
  vi.useFakeTimers({ now: at(20, 0), toFake: ["Date"] });
  // A day left by an earlier test would end the run before anything is counted.
  await ss.delete("lastDailySummary");
  await usePreferences.getState().reset();
  await usePreferences.getState().hydrate();
  await usePreferences.getState().set("notifSummary", true);
  useMessages.setState({ unreadCounts: { ben: 1 } });
});
afterEach(() => vi.useRealTimers());

test("shows one, though it is asked twice at once, and none again before the next day, whose takes its place", async () => {
  // The second call gets the promise of the first, so both hear true from a single run. The stored
  // day then stops the third.
  expect(await Promise.all([runDailySummary(), runDailySummary()])).toEqual([true, true]);
  expect(await runDailySummary()).toBe(false);
  vi.setSystemTime(new Date(2026, 2, 6, 20, 0));
  expect(await runDailySummary()).toBe(true);
  expect(shown()).toEqual(["Daily summary: You have 1 unread message."]);
});

test("goes once nothing is unread, also in another process, but not for another profile", async () => {
  const chats = [await addPeer(), await addPeer()].map(({ orvelId }) => orvelId);
  for (const chatId of chats) await receiveFrom(chatId);
  useMessages.setState({ unreadCounts: {} }); // a process that begins doesn't know them
  expect(await runDailySummary()).toBe(true);
  // A dismissal that wrongly happens would come a little later, so this waits before it looks.
  const stays = async () => {
    await pause(100);
    expect(shown()).toHaveLength(1);
  };
  // With nothing unread in this profile, only the check of the summary's owner keeps it in the
  // tray.
  await moveToProfile("other");
  await useMessages.getState().loadAllUnreads();
  await stays();
  await moveToProfile("self");
  await useMessages.getState().markRead(chats[0] ?? "");
  await stays();
  await useMessages.getState().markRead(chats[1] ?? "");
  await vi.waitFor(() => expect(shown()).toEqual([]));
});

test("goes though all was read before the phone showed it", async () => {
  expect(await runDailySummary()).toBe(true);
  // The second argument is the delayed look at whether all was read, held here to be run by hand.
  const [, lookAgain] = vi.mocked(later).mock.lastCall ?? [];
  const notYet = vi.spyOn(notifications, "shown").mockResolvedValue([]);
  useMessages.setState({ unreadCounts: {} });
  // The look set off by the change must have met the empty tray before the real one returns.
  // Otherwise it could dismiss the summary itself, and the delayed look would prove nothing.
  await vi.waitFor(() => expect(notYet).toHaveBeenCalled());
  notYet.mockRestore();
  lookAgain?.();
  await vi.waitFor(() => expect(shown()).toEqual([]));
});

test("is silent in the decoy and while notifications are off, and leaves their switches alone", async () => {
  const before = shown();
  const preferences = usePreferences.getState();
  await preferences.set("notifMaster", false);
  expect(await runDailySummary()).toBe(false);
  await preferences.set("notifMaster", true);
  usePreferences.setState({ duressActive: true });
  // Switched while the decoy is active, this would be lost if the run read the stored preferences
  // again.
  await preferences.set("readReceipts", true);
  expect(await runDailySummary()).toBe(false);
  expect(usePreferences.getState().readReceipts).toBe(true);
  usePreferences.setState({ duressActive: false });
  // Silent runs end before the day is stored, so the evening's summary can still come later.
  expect(await ss.get("lastDailySummary")).toBeNull();
  expect(shown()).toEqual(before);
});

test("leaves out who is blocked, and so does the badge", async () => {
  // The message from ben in the setup would be merged with the stored counts and make the sum one
  // too high.
  useMessages.setState({ unreadCounts: {} });
  const friend = await addPeer();
  const blockedNow = await addPeer();
  const blockedBefore = await addPeer({ blocked: true });
  for (const { orvelId } of [friend, blockedNow, blockedBefore]) await receiveFrom(orvelId);
  await useMessages.getState().loadAllUnreads();
  // Two of three: the peer blocked from the start isn't counted. Blocking the second leaves 1, and
  // the summary must give the same number.
  await vi.waitFor(() => expect(readTray(phoneFolder()).badge).toBe(2));
  await useContacts.getState().setBlocked(blockedNow.orvelId, true);
  await vi.waitFor(() => expect(readTray(phoneFolder()).badge).toBe(1));
  expect(await runDailySummary()).toBe(true);
  expect(shown()).toEqual(["Daily summary: You have 1 unread message."]);
});
