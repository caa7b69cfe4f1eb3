import { headlessTasks } from "@/platform/headlessTasks";
import { wakeAndReconnect } from "./backgroundReconnect";

export const MAILBOX_WAKE_TASK = "OrvelMailboxWake";

let isRegistered = false;

/** To be called as the process starts: a push may be what has started it. */
export function registerMailboxWakeTask(): void {
  if (isRegistered) return;
  isRegistered = true;
  headlessTasks.register(MAILBOX_WAKE_TASK, () => wakeAndReconnect().catch(() => {}));
}
