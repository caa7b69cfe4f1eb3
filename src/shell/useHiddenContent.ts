import { useEffect, useRef, useState } from "react";
import { appState } from "@/platform/appState";
import { windowContent } from "@/platform/windowContent";

const RETRY_MS = 500;

/**
 * While a lock is set, the phone hides what is open as soon as the user leaves. To be called beside
 * what decides on return whether the app locks: the content is shown once that has been drawn.
 */
export function useHiddenContent(isLockSet: boolean): void {
  useEffect(() => {
    if (!isLockSet) return;
    windowContent?.hideOnPause(true).catch(() => {});
    return () => void windowContent?.hideOnPause(false).catch(() => {});
  }, [isLockSet]);

  // After every return, also without a lock: nothing may stay hidden.
  const [returns, setReturns] = useState(0);
  const frame = useRef(0);
  useEffect(
    () =>
      appState.onChange((status) => {
        cancelAnimationFrame(frame.current); // left again: the next return decides anew
        if (status === "active") setReturns((count) => count + 1);
      }),
    [],
  );
  useEffect(() => {
    if (returns === 0 || appState.current() !== "active") return;
    const retry = () => void setTimeout(() => setReturns((count) => count + 1), RETRY_MS);
    frame.current = requestAnimationFrame(() => void windowContent?.show().catch(retry));
  }, [returns]);
}
