import { backgroundTasks } from "@/platform/backgroundTasks";
import { notifications } from "@/platform/notifications";
import { pause } from "@/platform/time/pause";
import { startForTask } from "@/runtime/services";
import { connectMailboxForIdentity } from "@/socket/client";
import { isMailboxAuthed } from "@/socket/mailboxSocket";
import { drainMailboxNow } from "@/socket/receiving/intake";
import { isConnected } from "@/socket/relaySocket";
import { isRecord, isText } from "@/utils/json";
import { CONNECTING_LIMIT_MS, connectForTask } from "./connectForTask";
import { isWakeUp } from "./push/data";
import { attachLocalNotificationHandlers } from "./push/registration";
import { untilRung } from "./untilRung";
import { BG_NOTIFICATION_TASK } from "./wakeTask";

export { BG_NOTIFICATION_TASK, registerBackgroundReconnect } from "./wakeTask";

/**
 * What the app does when it is woken without a screen: the system may have started its process for
 * this alone.
 */

/** For what comes with the connection. */
const KEEP_ALIVE_MS = 12_000;
const LOOK_AGAIN_MS = 1_000;

const at = (value: unknown, ...path: string[]): unknown =>
  path.reduce((found, key) => (isRecord(found) ? found[key] : undefined), value);

/** Of whatever has started the task; each sender puts it somewhere else. */
export function wakeKindOf(data: unknown): string | undefined {
  const places = [
    at(data, "kind"),
    at(data, "notification", "data", "kind"),
    at(data, "notification", "request", "content", "data", "kind"),
    at(data, "body", "kind"),
  ];
  return places.find(isText);
}

async function untilLetIn(): Promise<void> {
  const end = Date.now() + CONNECTING_LIMIT_MS;
  while (!(isConnected() && isMailboxAuthed()) && Date.now() < end) await pause(LOOK_AGAIN_MS);
}

/** Fetches what waits at the relays, and lets calls ring. Fails when no relay can be reached at all. */
export async function wakeAndReconnect(): Promise<void> {
  const identity = await connectForTask();
  if (!identity) return;
  connectMailboxForIdentity(identity);
  // Connections that have died in the phone's sleep look as if they were up.
  await Promise.all([untilLetIn(), drainMailboxNow(identity)]);
  await pause(KEEP_ALIVE_MS);
  await untilRung();
}

/** A button of a notification, also of one that was shown before the app was closed. */
async function takePressOf(data: unknown): Promise<void> {
  if (!(await startForTask())) return;
  attachLocalNotificationHandlers();
  await notifications.takePressOf(data);
}

backgroundTasks.define(BG_NOTIFICATION_TASK, async ({ data, error }) => {
  const kind = wakeKindOf(data);
  if (error || (kind !== undefined && !isWakeUp(kind))) return;
  await Promise.allSettled([takePressOf(data), wakeAndReconnect()]);
});
