import { useEffect, useState } from "react";
import { screenProtection } from "@/platform/screenProtection";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { usePreferences } from "@/store/preferences";

/** A phone that doesn't answer must not keep anyone out. */
const ANSWER_LIMIT_MS = 2_000;

/** True once the phone has answered for this window, whatever it says. */
function useCaptureBlock(key: string, isOn: boolean, isOpen: boolean): boolean {
  const [isAnswered, setAnswered] = useState(false);
  useEffect(() => {
    if (!isOpen) return;
    const note = () => setAnswered(true);
    const ask = () => screenProtection.preventCapture(key, isOn);
    withTimeLimit(ANSWER_LIMIT_MS, "", ask).then(note, note);
  }, [key, isOn, isOpen]);
  return isAnswered;
}

/**
 * Keeps the window out of screenshots and recent apps, if the user wants that. Nothing may be drawn
 * before it gives true: the lock, calls and dialogs have windows of their own, which stay as protected
 * as this one is when they open.
 */
export function useProtectedWindow(isOpen: boolean): boolean {
  const hideRecents = usePreferences((s) => s.hideRecents);
  const blockScreenshots = usePreferences((s) => s.blockScreenshots);
  const isHidden = useCaptureBlock("hideRecents", hideRecents, isOpen);
  const isBlocked = useCaptureBlock("blockScreenshots", blockScreenshots, isOpen);
  return isHidden && isBlocked;
}
