import { purgeCachedDecryptedMedia } from "@/crypto/media";
import { noteDecoyLeft, noteDecoyOpened } from "@/db/decoyData";
import { clipboard } from "@/platform/clipboard";
import { notifications } from "@/platform/notifications";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { endCalls, syncAppBadge } from "@/runtime/services";
import { showDecoyChanges } from "../decoyChanges";
import { useIdentity } from "../identity";
import { goOnlineIfPossible } from "../identity/engineHooks";
import { loadProfileStores } from "../identity/profileStores";
import { usePreferences } from "../preferences";
import { useProfiles } from "../profiles";
import { isDuress } from "../shownData";
import { DECOY_PIN } from "./shownPin";

/** Between the user's profiles and the decoy. Both ways look alike from outside. */

const CLEARING_LIMIT_MS = 3_000;
const NOTING_LIMIT_MS = 3_000;

/** The stores empty themselves with the change of the mode, and load what belongs to the new one. */
async function changeTo(duressActive: boolean): Promise<void> {
  await usePreferences.getState().setDuress(duressActive);
  await useIdentity.getState().hydrate();
  if (duressActive) await showDecoyChanges();
  await loadProfileStores();
  await useProfiles
    .getState()
    .hydrate()
    .catch(() => {});
}

/** The decoy connects to nobody. What it shows of the network is what this connection meets. */
function connectBefore(): void {
  const { identity } = useIdentity.getState();
  if (identity && !isDuress()) goOnlineIfPossible(identity);
}

/** Never keeps the user out: what can't be loaded is empty. */
export async function showDecoy(): Promise<void> {
  // Before anything shows: the app may be ended at any moment, and nothing may tell of the rest then.
  const noting = withTimeLimit(NOTING_LIMIT_MS, "", noteDecoyOpened);
  await Promise.allSettled([noting, endCalls()]);
  connectBefore();
  const clearing = withTimeLimit(CLEARING_LIMIT_MS, "", clearTraces).catch(() => {});
  if (!isDuress()) void clipboard.emptyOwn().catch(() => {}); // it may have to wait until the lock is gone
  if (!isDuress() || !useIdentity.getState().identity) await changeTo(true).catch(() => {});
  await clearing;
  void syncAppBadge().catch(() => {});
}

/** Of the real profiles, outside the database. */
async function clearTraces(): Promise<void> {
  await Promise.allSettled([notifications.dismissAll(), purgeCachedDecryptedMedia()]);
}

/** From now on the user's own profile may be heard of again. */
export const noteReal = (): Promise<void> =>
  withTimeLimit(NOTING_LIMIT_MS, "", () => noteDecoyLeft([DECOY_PIN])).catch(() => {});

/** False when the profile couldn't be loaded: the next right PIN tries again. */
export async function showReal(): Promise<boolean> {
  await noteReal();
  if (isDuress() || !useIdentity.getState().identity) await changeTo(false);
  else await usePreferences.getState().setDuress(false); // the lock may have been the decoy's
  void syncAppBadge().catch(() => {});
  return useIdentity.getState().identity !== null;
}
