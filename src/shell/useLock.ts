import { useEffect, useLayoutEffect, useState } from "react";
import { forgetHeldAlerts, holdAlerts, releaseAlerts } from "@/components/themedAlert";
import { appState } from "@/platform/appState";
import { isPicking } from "@/platform/pickers/picking";
import { useIdentity } from "@/store/identity";
import { onGuessing } from "@/store/lock/askedPin";
import { usePreferences } from "@/store/preferences";
import { coldLockAction, locksOnReturn } from "./lockRules";
import { useHiddenContent } from "./useHiddenContent";

/** Whether the app asks for its PIN: at its start, after a time away, and when somebody guesses it. */
export function useLock() {
  const hasIdentity = useIdentity((s) => s.identity !== null);
  const identityReady = useIdentity((s) => s.status === "ready");
  const isIdle = useIdentity((s) => s.status === "idle");
  const prefsHydrated = usePreferences((s) => s.hydrated);
  const appLockEnabled = usePreferences((s) => s.appLockEnabled);
  /** A new one each time: what was to open the app before it locked anew doesn't open it any more. */
  const [lock, setLock] = useState<symbol | null>(null);
  const isLocked = lock !== null;
  const [isDecided, setDecided] = useState(false);

  const hasProfile = hasIdentity || !isIdle; // while another one loads, nothing is decided anew
  const action = coldLockAction({
    hasIdentity: hasProfile,
    identityReady,
    prefsHydrated,
    appLockEnabled,
    alreadyDecided: isDecided,
  });
  if (action === "reset" && (isDecided || isLocked)) {
    setDecided(false);
    setLock(null);
  } else if (!isDecided && (action === "lock" || action === "keep")) {
    setDecided(true);
    setLock(action === "lock" ? Symbol() : null);
  }

  const relocks = appLockEnabled && hasProfile;
  useEffect(() => {
    if (!relocks) return;
    // The second one can't be set, but doesn't count the phone's sleep.
    const clocks = () => [Date.now(), performance.now()] as const;
    let left: ReturnType<typeof clocks> | null = null;
    return appState.onChange((status) => {
      if (status !== "active") left ??= clocks();
      else if (left !== null) {
        const { lockTimeoutMin } = usePreferences.getState(); // the decoy has its own
        const [time, upTime] = clocks();
        const isAway =
          locksOnReturn(left[0], time, lockTimeoutMin) ||
          locksOnReturn(left[1], upTime, lockTimeoutMin);
        if (isAway && !isPicking()) setLock(Symbol());
        left = null;
      }
    });
  }, [relocks]);
  useEffect(() => onGuessing(() => setLock(Symbol())), []);
  useHiddenContent(relocks);

  const isDuress = usePreferences((s) => s.duressActive);
  const isWiped = action === "reset" && isIdle;
  useLayoutEffect(() => {
    if (isWiped) forgetHeldAlerts();
    if (isLocked) holdAlerts();
    else releaseAlerts({ isDecoy: isDuress });
  }, [isLocked, isDuress, isWiped]);

  return { isLocked, isDecided, unlock: () => setLock((now) => (now === lock ? null : now)) };
}
