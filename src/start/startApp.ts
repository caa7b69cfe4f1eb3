import { purgeCachedDecryptedMedia } from "@/crypto/media";
import { DbKeyMismatchError, getDbFatalError, waitForDbReady, warmUpDb } from "@/db/local";
import { forgetTimeZone } from "@/i18n/writtenTime";
import { recallRelayTime } from "@/net/relayClock";
import { runDailySummary } from "@/notifications/dailySummary";
import { registerScheduledSender } from "@/notifications/scheduledTask";
import { appState } from "@/platform/appState";
import { namedTimers } from "@/platform/time/namedTimers";
import { pause } from "@/platform/time/pause";
import { lookAtClock } from "@/platform/time/timers";
import { registerForPush, syncAppBadge } from "@/runtime/services";
import { removeLeftEdits } from "@/screens/media/editor/editingFolder";
import { connectIfPossible, disconnect } from "@/socket/client";
import { settleOrphanedPendingOnce } from "@/socket/outbox";
import { planNextRun } from "@/socket/scheduled/due";
import { removeLeftExports } from "@/store/backup/exportedFiles";
import { useIdentity } from "@/store/identity";
import { loadProfileStores } from "@/store/identity/profileStores";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { ss } from "@/utils/secureStore";
import { clearTurnCache } from "@/webrtc/turn";
import { removeLeftCopies } from "./leftCopies";
import { shouldConnectSocket } from "./shouldConnectSocket";

/** Everything that the app does by itself, whatever is on screen. */

const PRUNE_INTERVAL_MS = 1_000;
const SUMMARY_INTERVAL_MS = 60_000;
const MEDIA_PURGE_DELAY_MS = 30_000;
/** What has been loaded is on screen by then. The connection takes longer than that anyway. */
const DRAWING_MS = 50;
/** Earlier versions kept scheduled messages there. */
const OLD_SCHEDULE_ITEM = "orvel.scheduled.v1";

/** "locked": the database doesn't open with the stored key. */
export type StorageState = "ready" | "locked";

let started: Promise<StorageState> | null = null;

/** To be called once the platform has booted. Ends when the database has been opened. */
export function startApp(): Promise<StorageState> {
  started ??= start();
  return started;
}

function start(): Promise<StorageState> {
  void purgeCachedDecryptedMedia().catch(() => {}); // of an app that was ended while it showed them
  void removeLeftEdits().catch(() => {});
  void removeLeftExports().catch(() => {});
  void recallRelayTime().catch(() => {});
  followIdentity();
  followAppState();
  useScheduledMessages.subscribe(planNextRun);
  const storage = openStorage();
  void removeLeftCopies(storage).catch(() => {});
  void useIdentity.getState().hydrate();
  const preferences = usePreferences.getState().hydrate();
  setInterval(() => useMessages.getState().pruneExpired(), PRUNE_INTERVAL_MS);
  setInterval(() => void runDailySummary(), SUMMARY_INTERVAL_MS);
  // The first screen has the chosen palette.
  return Promise.all([storage, preferences]).then(([state]) => state);
}

async function openStorage(): Promise<StorageState> {
  warmUpDb();
  await waitForDbReady();
  return storageState();
}

export const storageState = (): StorageState =>
  getDbFatalError() instanceof DbKeyMismatchError ? "locked" : "ready";

/** The engine starts after it: what arrives is judged by the contacts, their mutes and timers. */
let profileLoading: Promise<void> = Promise.resolve();

function followIdentity(): void {
  useIdentity.subscribe((now, before) => {
    if (now.identity && now.identity !== before.identity) {
      profileLoading = loadProfileStores();
      void profileLoading.then(settleOrphanedPendingOnce).catch(() => {});
      void registerScheduledSender();
      void ss.delete(OLD_SCHEDULE_ITEM).catch(() => {});
    }
    const keys = ["identity", "status", "publishStatus"] as const;
    if (keys.some((key) => now[key] !== before[key])) connectSoon();
  });
  usePreferences.subscribe((now, before) => {
    if (now.duressActive === before.duressActive) return;
    if (!now.duressActive) disconnect(); // the next login brings again what wasn't taken meanwhile
    connectSoon();
  });
}

let isConnectPlanned = false;

/** Once for all changes of a moment: an identity that is ready may be about to be registered. */
function connectSoon(): void {
  if (isConnectPlanned) return;
  isConnectPlanned = true;
  const drawn = profileLoading.then(() => pause(DRAWING_MS));
  void drawn
    .catch(() => {}) // of a wipe: whoever comes after it connects as well
    .then(() => {
      isConnectPlanned = false;
      applyConnectRule();
    });
}

function applyConnectRule(): void {
  const { identity, status: identityStatus, publishStatus } = useIdentity.getState();
  const { duressActive } = usePreferences.getState();
  if (!identity) {
    if (identityStatus !== "idle") return;
    disconnect();
    clearTurnCache();
    return;
  }
  const state = { hasIdentity: true, identityStatus, publishStatus, duressActive };
  if (!shouldConnectSocket(state)) return;
  connectIfPossible(identity);
  void registerForPush();
}

function followAppState(): void {
  const timers = namedTimers<"purge">();
  appState.onChange((status) => {
    if (status === "active") {
      forgetTimeZone();
      lookAtClock(); // the time may have come while no timer ran
      timers.clear("purge");
      void syncAppBadge();
      const { identity, publishStatus, error, hydrate } = useIdentity.getState();
      if (publishStatus === "published") void registerForPush();
      if (identity) void loadProfileStores();
      else if (error) void hydrate(); // a push may have started the process while the storage hung
    } else if (!timers.isSet("purge")) {
      const purge = () => void purgeCachedDecryptedMedia().catch(() => {});
      timers.setDate("purge", Date.now() + MEDIA_PURGE_DELAY_MS, purge);
    }
  });
}
