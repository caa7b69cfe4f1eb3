import { useEffect, useState } from "react";
import { appState } from "@/platform/appState";
import { screenProtection } from "@/platform/screenProtection";
import { usePreferences } from "@/store/preferences";
import { isPicking } from "@/utils/picking";

function useCaptureBlock(key: string, isOn: boolean): void {
  useEffect(() => {
    screenProtection.preventCapture(key, isOn).catch(() => {});
  }, [key, isOn]);
}

/** Keeps the screen out of screenshots and recent apps. True while the cover has to lie over it. */
export function usePrivacy(): boolean {
  const hideRecents = usePreferences((s) => s.hideRecents);
  const blockScreenshots = usePreferences((s) => s.blockScreenshots);
  useCaptureBlock("hideRecents", hideRecents);
  useCaptureBlock("blockScreenshots", blockScreenshots);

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
