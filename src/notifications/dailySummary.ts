import { getAllUnreadCounts, guardProfile } from "@/db/local";
import { tAsync } from "@/i18n";
import { later } from "@/platform/time/pause";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { isNumber } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { twoDigits } from "@/utils/twoDigits";
import { isDisguiseActive, neutralContent } from "./disguise";
import { totalUnreadFrom } from "./push/badge";
import { dismissWhere } from "./push/dismissal";
import { isOfActiveProfile, isSilent, post, SHOWN_LATE_MS } from "./push/notify";

/** Once an evening, how many messages wait to be read. */

export const DAILY_SUMMARY_HOUR = 19;
export const DAILY_SUMMARY_MINUTE = 30;
const MAX_NAMES = 3;
/** The day of the last one. */
const LAST_DAY = "lastDailySummary";
/** Each day's takes the place of the last one. */
const SUMMARY_ID = "daily-summary";

interface Summary {
  key: "notif.dailySummaryBody" | "notif.dailySummaryNamesBody";
  count: number;
  names: string[];
}

export const localDayKey = (date: Date): string =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(twoDigits).join("-");

export function isPastSummaryTime(date: Date): boolean {
  const minutes = date.getHours() * 60 + date.getMinutes();
  return minutes >= DAILY_SUMMARY_HOUR * 60 + DAILY_SUMMARY_MINUTE;
}

/** Null while there is nothing to decide yet. With a count of 0 the day is over all the same. */
export function decideDailySummary(input: {
  enabled: boolean;
  previewOn: boolean;
  now: Date;
  lastRunDayKey: string | null;
  unreadCounts: Readonly<Record<string, unknown>>;
  nameOf: (chatId: string) => string | undefined;
}): Summary | null {
  const { enabled, previewOn, now, lastRunDayKey, unreadCounts, nameOf } = input;
  if (!enabled || !isPastSummaryTime(now) || lastRunDayKey === localDayKey(now)) return null;
  const unread = Object.entries(unreadCounts)
    .filter((entry): entry is [string, number] => isNumber(entry[1]) && entry[1] > 0)
    .sort(([, a], [, b]) => b - a);
  const count = unread.reduce((total, [, ofChat]) => total + ofChat, 0);
  const known = previewOn ? unread.flatMap(([chatId]) => nameOf(chatId) || []) : [];
  const names = [...new Set(known)].slice(0, MAX_NAMES);
  const key = names.length > 0 ? "notif.dailySummaryNamesBody" : "notif.dailySummaryBody";
  return { key, count, names };
}

async function contentOf({ key, count, names }: Summary) {
  if (isDisguiseActive()) return neutralContent("message");
  return {
    title: await tAsync("notif.dailySummaryTitle"),
    body: await tAsync(key, { count, names: names.join(", ") }),
  };
}

async function decideNow(): Promise<Summary | null> {
  const { notifMaster, notifSummary, notifPreview } = usePreferences.getState();
  const enabled = notifMaster && notifSummary;
  const now = new Date();
  if (!enabled || !isPastSummaryTime(now)) return null; // each minute, so nothing is read for it
  const lastRunDayKey = await ss.get(LAST_DAY);
  if (lastRunDayKey === localDayKey(now)) return null;
  const stored = await getAllUnreadCounts().catch(() => ({}));
  if (useContacts.getState().contacts.length === 0) {
    await useContacts
      .getState()
      .hydrate()
      .catch(() => {});
  }
  const { contacts } = useContacts.getState();
  const { groups } = useGroups.getState();
  return decideDailySummary({
    enabled,
    previewOn: notifPreview,
    now,
    lastRunDayKey,
    unreadCounts: { ...useMessages.getState().unreadCounts, ...stored },
    nameOf: (chatId) =>
      contacts.find(({ orvelId }) => orvelId === chatId)?.name ??
      groups.find(({ id }) => id === chatId)?.name,
  });
}

async function summarise(): Promise<boolean> {
  const preferences = usePreferences.getState();
  if (!preferences.hydrated) await preferences.hydrate();
  if (await isSilent()) return false;
  const checkProfile = guardProfile();
  const summary = await decideNow();
  checkProfile();
  if (!summary) return false;
  await ss.set(LAST_DAY, localDayKey(new Date()));
  if (summary.count === 0) return false;
  const content = await contentOf(summary);
  checkProfile();
  const sound = usePreferences.getState().notifSound ? "default" : null;
  await post({ ...content, id: SUMMARY_ID, sound, data: {} }); // with data it also names its profile
  later(SHOWN_LATE_MS, lookWhetherRead); // read while it was on its way
  return true;
}

/** Also one that an earlier process has shown. */
async function dismissOnceRead(): Promise<void> {
  if (totalUnreadFrom(useMessages.getState().unreadCounts) > 0) return;
  const checkProfile = guardProfile();
  const stored = await getAllUnreadCounts(); // memory is empty until it has been loaded
  checkProfile();
  if (totalUnreadFrom(stored) > 0) return;
  await dismissWhere((data, id) => id === SUMMARY_ID && isOfActiveProfile(data));
}

/** Asked again with the next change. */
const lookWhetherRead = (): void => void dismissOnceRead().catch(() => {});

useMessages.subscribe(({ unreadCounts }, before) => {
  if (unreadCounts !== before.unreadCounts) lookWhetherRead();
});

let running: Promise<boolean> | null = null;

/** Whether it has shown one. Never fails; a second call hears of the run that is on its way. */
export function runDailySummary(): Promise<boolean> {
  running ??= summarise()
    .catch(() => false)
    .finally(() => {
      running = null;
    });
  return running;
}
