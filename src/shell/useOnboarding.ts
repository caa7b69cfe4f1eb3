import { useState } from "react";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";

type FirstRun = "shown" | "loadFailed" | "over";

/**
 * Whether the first run is shown. Null: not known yet. Once begun it stays, also when there is an
 * identity, until the user has gone through it. An identity that couldn't be read isn't missing.
 */
export function useOnboarding() {
  const hasIdentity = useIdentity((s) => s.identity !== null);
  const hasFailed = useIdentity((s) => s.error !== null);
  const isSettled = useIdentity((s) => s.hydrated && s.status !== "loading");
  const [firstRun, setFirstRun] = useState<FirstRun | null>(null);
  const [isRestoring, setRestoring] = useState(false);
  const isReady = usePreferences((s) => s.hydrated);
  const isUnnamed = usePreferences((s) => s.isNamePending && !s.appLockEnabled); // which it would bypass
  if (isSettled && firstRun !== "shown" && (isReady || !hasIdentity)) {
    const goesOn = firstRun === null && isUnnamed; // it was cut off
    const withIdentity = goesOn ? "shown" : "over";
    const next = hasIdentity ? withIdentity : hasFailed ? "loadFailed" : "shown";
    if (next !== firstRun) setFirstRun(next);
  }
  return {
    firstRun,
    /** In place of its first page, the first run shows what brings an identity back. */
    isRestoring,
    setRestoring,
    finish: () => {
      const { isNamePending, set } = usePreferences.getState();
      if (isNamePending) void set("isNamePending", false);
      setRestoring(false);
      setFirstRun("over");
    },
    /** Another try to read the identity, and the settings if they are missing too. */
    retry: async () => {
      const { hydrated, hydrate } = usePreferences.getState();
      await Promise.all([useIdentity.getState().hydrate(), hydrated || hydrate()]);
    },
  };
}
