import { loadPendingScheduled, loadWakeUps } from "@/db/local";
import { backgroundTasks } from "@/platform/backgroundTasks";
import { startForTask } from "@/runtime/services";
import { isDue, sendDueMessages } from "@/socket/scheduled/due";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { isDuress } from "@/store/shownData";
import { pause } from "@/utils/pause";
import { untilState } from "@/utils/untilState";
import { wakeAndReconnect } from "./backgroundReconnect";
import { loadedIdentity } from "./loadedIdentity";
import { SCHEDULED_SENDER_TASK } from "./scheduledTask";

export { SCHEDULED_SENDER_TASK } from "./scheduledTask";

/** Tor may have to start first. */
const CONNECTION_LIMIT_MS = 30_000;

const WAKE_UPS_LIMIT_MS = 60_000;
const LOOK_MS = 1_000;

const hasWakeUps = async (): Promise<boolean> => (await loadWakeUps()).size > 0;

/** Sends what is due while the app is closed. */
async function sendInBackground(): Promise<void> {
  if (!(await startForTask()) || !(await loadedIdentity()) || isDuress()) return;
  if (!(await loadPendingScheduled()).some(isDue) && !(await hasWakeUps())) return;
  await wakeAndReconnect(); // or there is no connection to send on
  await sendDueMessages();
  await untilState(
    useScheduledMessages,
    ({ scheduled }) => !scheduled.some(isDue),
    CONNECTION_LIMIT_MS,
  );
  const endsAt = Date.now() + WAKE_UPS_LIMIT_MS;
  while ((await hasWakeUps()) && Date.now() < endsAt) await pause(LOOK_MS);
}

backgroundTasks.define(SCHEDULED_SENDER_TASK, sendInBackground);
