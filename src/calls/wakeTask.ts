import { headlessTasks } from "@/platform/headlessTasks";
import { startForTask } from "@/runtime/services";
import { connect, connectMailboxForIdentity } from "@/socket/client";
import { isConnected } from "@/socket/relaySocket";
import { useIdentity } from "@/store/identity";
import { loadProfileStores } from "@/store/identity/profileStores";
import { usePreferences } from "@/store/preferences";
import { isDuress } from "@/store/shownData";

export const CALL_WAKE_TASK = "OrvelCallWake";

/** As long as it runs, Android lets the app's timers run too. */
const forever = new Promise<never>(() => {});

/** Keeps the engine connected without a screen. Ends only where there is nothing to keep. */
async function stayReachable(): Promise<void> {
  if (!(await startForTask())) return;
  await usePreferences
    .getState()
    .hydrate()
    .catch(() => {});
  if (isDuress()) return;
  if (!useIdentity.getState().hydrated) await useIdentity.getState().hydrate();
  const { identity } = useIdentity.getState();
  if (!identity) return;
  await loadProfileStores(); // who may ring is judged by the contacts
  try {
    if (!isConnected()) connect(identity);
    connectMailboxForIdentity(identity);
  } catch {
    return; // without Tor there is nothing to keep alive
  }
  await forever;
}

let isRegistered = false;

/** To be called as the process starts. */
export function registerCallWakeTask(): void {
  if (isRegistered) return;
  isRegistered = true;
  headlessTasks.register(CALL_WAKE_TASK, stayReachable);
}
