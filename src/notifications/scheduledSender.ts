import { hasWaitingJobs, loadPendingScheduled, loadWakeUps } from "@/db/local";
import { backgroundTasks } from "@/platform/backgroundTasks";
import { pause } from "@/platform/time/pause";
import { untilState } from "@/platform/time/untilState";
import { startForTask } from "@/runtime/services";
import { OUTBOX_MAX_AGE_MS } from "@/socket/outbox";
import { isDue, sendDueMessages } from "@/socket/scheduled/due";
import { hasWaitingInDecoy } from "@/store/decoyChanges";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { isDuress } from "@/store/shownData";
import { wakeAndReconnect } from "./backgroundReconnect";
import { loadedIdentity } from "./loadedIdentity";
import { SCHEDULED_SENDER_TASK } from "./scheduledTask";

export { SCHEDULED_SENDER_TASK } from "./scheduledTask";

/** Tor may have to start first. */
const CONNECTION_LIMIT_MS = 30_000;

const REST_LIMIT_MS = 60_000;
const LOOK_MS = 1_000;

/**
 * Texts that didn't get through before the app was closed, or of which nobody has been told yet. Those of
 * the decoy would have left, too, if it was all there is.
 */
async function hasRest(): Promise<boolean> {
  const since = Date.now() - OUTBOX_MAX_AGE_MS;
  if ((await hasWaitingJobs(since)) || (await loadWakeUps()).size > 0) return true;
  return hasWaitingInDecoy(since);
}

/** Sends what is due while the app is closed. */
async function sendInBackground(): Promise<void> {
  if (!(await startForTask()) || !(await loadedIdentity()) || isDuress()) return;
  if (!(await loadPendingScheduled()).some(isDue) && !(await hasRest())) return;
  await wakeAndReconnect(); // or there is no connection to send on
  await sendDueMessages();
  await untilState(
    useScheduledMessages,
    ({ scheduled }) => !scheduled.some(isDue),
    CONNECTION_LIMIT_MS,
  );
  const endsAt = Date.now() + REST_LIMIT_MS;
  while ((await hasRest()) && Date.now() < endsAt) await pause(LOOK_MS);
}

backgroundTasks.define(SCHEDULED_SENDER_TASK, sendInBackground);
