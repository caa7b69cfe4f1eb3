import type { Identity } from "@/crypto/identity";
import { startForTask } from "@/runtime/services";
import { connect } from "@/socket/client";
import { isConnected } from "@/socket/relaySocket";
import { loadProfileStores } from "@/store/identity/profileStores";
import { usePreferences } from "@/store/preferences";
import { isDuress } from "@/store/shownData";
import { loadedIdentity } from "./loadedIdentity";

/** Tor may have to start first. Long enough for a second attempt: no timer runs once the task has ended. */
export const CONNECTING_LIMIT_MS = 120_000;

/**
 * For work without a screen: the active profile, with its data there and its connection under way. Null:
 * there is nothing to do. Fails when no relay can be reached at all.
 */
export async function connectForTask(): Promise<Identity | null> {
  if (!(await startForTask())) return null;
  if (isDuress()) return null; // reading its settings again would undo what was switched there
  await usePreferences.getState().hydrate();
  const identity = await loadedIdentity();
  if (!identity) return null;
  await loadProfileStores(); // what comes is judged by them
  if (!isConnected()) connect(identity);
  return identity;
}
