import { useEffect, useRef } from "react";
import { appState } from "@/platform/appState";
import { useIsShown } from "./shown";

/** For what plays or records: it ends when something covers its screen, or the app is left. */
export function useWhenLeft(end: () => void): void {
  const isShown = useIsShown();
  const latest = useRef(end);
  useEffect(() => {
    latest.current = end;
  });
  useEffect(() => {
    if (!isShown) latest.current();
  }, [isShown]);
  useEffect(
    () =>
      appState.onChange((status) => {
        if (status !== "active") latest.current();
      }),
    [],
  );
}
