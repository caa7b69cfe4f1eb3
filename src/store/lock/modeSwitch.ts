import { purgeCachedDecryptedMedia } from "@/crypto/media";
import { notifications } from "@/platform/notifications";
import { syncAppBadge } from "@/runtime/services";
import { withTimeLimit } from "@/utils/timeLimit";
import { useIdentity } from "../identity";
import { loadProfileStores } from "../identity/profileStores";
import { usePreferences } from "../preferences";
import { useProfiles } from "../profiles";
import { isDuress } from "../shownData";

/** Between the user's profiles and the decoy. Both ways look alike from outside. */

const CLEARING_LIMIT_MS = 3_000;

/** The stores empty themselves with the change of the mode, and load what belongs to the new one. */
async function changeTo(duressActive: boolean): Promise<void> {
  usePreferences.getState().setDuress(duressActive);
  await useIdentity.getState().hydrate();
  await loadProfileStores();
  await useProfiles
    .getState()
    .hydrate()
    .catch(() => {});
}

/** Never keeps the user out: what can't be loaded is empty. */
export async function showDecoy(): Promise<void> {
  const clearing = withTimeLimit(CLEARING_LIMIT_MS, "", clearTraces).catch(() => {});
  await changeTo(true).catch(() => {});
  await clearing;
  void syncAppBadge().catch(() => {});
}

/** Of the real profiles, outside the database. */
async function clearTraces(): Promise<void> {
  await Promise.allSettled([notifications.dismissAll(), purgeCachedDecryptedMedia()]);
}

/** False when the profile couldn't be loaded: the next right PIN tries again. */
export async function showReal(): Promise<boolean> {
  if (isDuress() || !useIdentity.getState().identity) await changeTo(false);
  return useIdentity.getState().identity !== null;
}
