/*
 * Prepares the process for notifications: channels, buttons, the handler of presses, the
 * permission and the background tasks. `registerForPush` leads through all of it and can be called
 * repeatedly, since module variables remember what is attached, asked and registered. They last as
 * long as the process, so each start begins anew. Merely importing the module has effects, too: it
 * sets the on-screen filter and starts watching the identity, to clear what is shown when that
 * goes.
 */
import i18n, { resolveActiveLocale } from "@/i18n";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { relayFetch } from "@/net/relayFetch";
import { appState } from "@/platform/appState";
import { notifications } from "@/platform/notifications";
import { withPickingGuard } from "@/platform/pickers/picking";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { useIdentity } from "@/store/identity";
import { isDuress } from "@/store/shownData";
import { registerChannelBackgroundSync } from "../channelSyncTask";
import { registerDailySummaryTask } from "../dailySummaryTask";
import { registerBackgroundReconnect } from "../wakeTask";
import { dismissCallsThatAreOver } from "./calls";
import { categoriesIn, channelsIn } from "./channels";
import { isWakeUp, parseNotificationData } from "./data";
import { takePress } from "./presses";

const UNREGISTER_LIMIT_MS = 8_000;

/** Each runs in the background from then on, and never fails. */
const TASKS: readonly (() => Promise<void>)[] = [
  registerBackgroundReconnect,
  registerChannelBackgroundSync,
  registerDailySummaryTask,
];

/** One may have been about to appear. */
const LATE_MS = 1_000;

function clearAll(): void {
  notifications.dismissAll().catch(() => {});
  notifications.setBadge(0).catch(() => {});
}

// What is shown would outlive a wipe, and give away the real profile beside the decoy.
useIdentity.subscribe(({ identity }, before) => {
  // Only the step from an identity to none counts, not other changes of the store.
  if (identity || !before.identity) return;
  clearAll();
  setTimeout(() => {
    // Looks again, as a new identity may be there by now: outside the decoy its notifications are
    // left alone.
    if (isDuress() || !useIdentity.getState().identity) clearAll();
  }, LATE_MS);
});

notifications.filterOnScreen((data) => !isWakeUp(parseNotificationData(data).kind));

async function setUp(): Promise<void> {
  const translate = i18n.getFixedT(await resolveActiveLocale());
  notifications.setUp(channelsIn(translate), categoriesIn(translate));
}

let isAttached = false;

/** Once in a process. */
export function attachLocalNotificationHandlers(): void {
  if (isAttached) return;
  isAttached = true;
  void setUp();
  void dismissCallsThatAreOver();
  // The channels and categories are made with translated texts, so another language needs them set
  // up again.
  i18n.on("languageChanged", () => void setUp());
  notifications.onPress(takePress);
}

export async function requestNotificationPermission(): Promise<boolean> {
  try {
    const permission = await notifications.permission();
    // Only "askable" brings up the system's question. The picking guard marks the time it is open,
    // so that the app doesn't lock itself meanwhile.
    return permission === "askable"
      ? await withPickingGuard(notifications.askPermission)
      : permission === "granted";
  } catch {
    return false;
  }
}

export async function areNotificationsBlocked(): Promise<boolean> {
  // A failed look counts as not blocked here, while `requestNotificationPermission` takes a
  // failure for a no. "askable" counts as blocked.
  const permission = await notifications.permission().catch(() => "granted");
  return permission !== "granted";
}

/** By the app itself, which does so once between two starts. */
let hasAsked = false;

async function isAllowed(): Promise<boolean> {
  const isOnScreen = appState.current() === "active"; // else nobody could answer, ever
  if (hasAsked || !isOnScreen) return !(await areNotificationsBlocked());
  // Set before the question is asked, so a refusal uses it up as well. Later calls only look at
  // the permission.
  hasAsked = true;
  return requestNotificationPermission();
}

let isRegistered = false;
let registering: Promise<void> | null = null;

async function register(): Promise<void> {
  // The decoy is checked first, so that it never spends the one question. Either return leaves
  // `isRegistered` false, and a later call tries again.
  if (isDuress() || !(await isAllowed())) return;
  for (const start of TASKS) await start();
  isRegistered = true;
}

/** There is no token: this phone has no push service of its platform. Never fails. */
export async function registerForPush(): Promise<{ token: null }> {
  attachLocalNotificationHandlers();
  if (!isRegistered) {
    // Calls that come meanwhile wait for the same run. It is cleared at the end, or a refusal
    // would be kept for good.
    registering ??= register().finally(() => {
      registering = null;
    });
    await registering;
  }
  return { token: null };
}

export const getLastApnsToken = (): string | null => null;

/** Never fails. */
export async function unregisterPush(orvelId: string): Promise<void> {
  const request = () =>
    relayFetch(`${homeRelayBaseUrl()}/push/unregister`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ orvelId }),
    });
  await withTimeLimit(UNREGISTER_LIMIT_MS, "", request).catch(() => {});
  // Reached also when the request failed or took too long: the next `registerForPush` then starts
  // the tasks again.
  isRegistered = false;
}
