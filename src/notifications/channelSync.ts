import { backgroundTasks } from "@/platform/backgroundTasks";
import { pause } from "@/platform/time/pause";
import { startForTask } from "@/runtime/services";
import { connect } from "@/socket/client";
import { isConnected } from "@/socket/relaySocket";
import { useChannels } from "@/store/channels";
import { loadProfileStores } from "@/store/identity/profileStores";
import { usePreferences } from "@/store/preferences";
import { isDuress } from "@/store/shownData";
import { CHANNEL_SYNC_TASK } from "./channelSyncTask";
import { loadedIdentity } from "./loadedIdentity";

export { CHANNEL_SYNC_TASK, registerChannelBackgroundSync } from "./channelSyncTask";

/** New posts of public channels, while nobody uses the app. */

const CONNECT_LIMIT_MS = 8_000;
const POLL_MS = 250;
const KEEP_ALIVE_MS = 10_000;

async function untilConnected(): Promise<boolean> {
  const endsAt = Date.now() + CONNECT_LIMIT_MS;
  while (!isConnected() && Date.now() < endsAt) await pause(POLL_MS);
  return isConnected();
}

/** Gives how many posts are new. Fails when no relay can be reached at all. */
export async function runChannelBackgroundSync(): Promise<number> {
  if (!(await startForTask())) return 0;
  if (isDuress()) return 0; // reading its settings again would undo what was switched there
  await usePreferences.getState().hydrate();
  const identity = await loadedIdentity();
  if (!identity) return 0;
  await loadProfileStores(); // else every author is unknown
  if (!isConnected()) connect(identity);
  if (!(await untilConnected())) return 0;
  const count = await useChannels.getState().syncSubscribedForBackground(identity);
  await pause(KEEP_ALIVE_MS);
  return count;
}

backgroundTasks.define(CHANNEL_SYNC_TASK, async () => {
  await runChannelBackgroundSync();
});
