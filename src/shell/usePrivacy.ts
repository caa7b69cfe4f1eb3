import { useEffect, useState } from "react";
import { appState } from "@/platform/appState";
import { host } from "@/platform/host";
import { isPicking } from "@/platform/pickers/picking";
import { usePreferences } from "@/store/preferences";

/**
 * Hides the screen while the user is elsewhere. True while the cover has to lie over it. Android keeps the
 * window out of the list of recent apps by itself, and draws the cover only on return: it then fills the
 * time until the lock.
 */
export function usePrivacy(): boolean {
  const hideRecents = usePreferences(
    (s) => s.hideRecents && (host === "browser" || s.appLockEnabled),
  );
  const [isCovered, setCovered] = useState(false);
  useEffect(() => {
    if (!hideRecents) return;
    const stop = appState.onChange((status) => {
      if (status === "active") setCovered(false);
      else if (!isPicking()) setCovered(true);
    });
    return () => {
      stop();
      setCovered(false);
    };
  }, [hideRecents]);
  return isCovered;
}
