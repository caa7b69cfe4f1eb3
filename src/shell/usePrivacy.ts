import { useEffect, useState } from "react";
import { appState } from "@/platform/appState";
import { isPicking } from "@/platform/pickers/picking";
import { usePreferences } from "@/store/preferences";

/** Hides the screen while the user is elsewhere. True while the cover has to lie over it. */
export function usePrivacy(): boolean {
  const hideRecents = usePreferences((s) => s.hideRecents);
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
