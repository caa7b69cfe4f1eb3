import { MINUTE_MS } from "@/utils/durations";

/** When the app asks for its PIN. */

type ColdLockAction = "reset" | "keep" | "lock" | "wait";

/** Decided once for each identity, as soon as it and the preferences are there. */
export function coldLockAction(facts: {
  hasIdentity: boolean;
  identityReady: boolean;
  prefsHydrated: boolean;
  appLockEnabled: boolean;
  alreadyDecided: boolean;
}): ColdLockAction {
  if (!facts.hasIdentity) return "reset";
  if (facts.alreadyDecided) return "keep";
  if (!facts.identityReady || !facts.prefsHydrated) return "wait";
  return facts.appLockEnabled ? "lock" : "keep";
}

/** A clock that was set back meanwhile says nothing about the time away, so it locks too. */
export function locksOnReturn(leftAt: number, now: number, lockTimeoutMin: number): boolean {
  const awayMs = now - leftAt;
  return awayMs < 0 || awayMs / MINUTE_MS >= lockTimeoutMin;
}
