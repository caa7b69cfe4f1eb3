import { useEffect, useLayoutEffect, useState } from "react";
import { letOthersOpen } from "@/components/otherApps";
import { appState } from "@/platform/appState";

/**
 * Tells whether other apps may open. `isOpen`: nothing covers the app. After a return that counts once it
 * has been drawn, and with it the lock that the return may bring.
 */
export function useOtherApps(isOpen: boolean): void {
  const [returns, setReturns] = useState(0);
  useEffect(
    () =>
      appState.onChange((status) => {
        if (status === "active") setReturns((count) => count + 1);
        else letOthersOpen(false);
      }),
    [],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: each return is looked at anew
  useLayoutEffect(() => {
    letOthersOpen(isOpen && appState.current() === "active");
  }, [isOpen, returns]);
}
