/*
 * Repeats a failed registration by timer and when the app becomes active. Each attempt that
 * changes the status runs the effect again, which plans the next one.
 */
import { useEffect, useRef } from "react";
import { appState } from "@/platform/appState";
import { useIdentity } from "@/store/identity";
import { DAY_MS } from "@/utils/durations";

export const PUBLISH_RETRY_DELAYS_MS = [2_000, 5_000, 15_000, 30_000, 60_000] as const;
export const PUBLISH_RETRY_MAX_WAIT_MS = DAY_MS;

/** Until the next registration is tried: when the relay allows it, else after growing pauses. */
export function nextBackoffMs(attempt: number, cooldownUntilMs: number | null, now: number) {
  // Without a cooldown this is negative and the table below decides.
  const cooldownMs = (cooldownUntilMs ?? 0) - now;
  if (cooldownMs > 0) return Math.min(cooldownMs, PUBLISH_RETRY_MAX_WAIT_MS);
  // Attempt 0 waits 2 seconds and attempt 4 a minute; from 5 on the table has no entry and the
  // minute stays.
  return PUBLISH_RETRY_DELAYS_MS[attempt] ?? 60_000;
}

const retry = () => void useIdentity.getState().retryPublish(false, { isAutomatic: true });

/** Keeps trying to register the identity while the chats are on screen. */
export function usePublishRetry(): void {
  const publishStatus = useIdentity((s) => s.publishStatus);
  const attempts = useRef(0);
  useEffect(() => {
    // Success starts the pauses over for a later failure.
    if (publishStatus === "published") attempts.current = 0;
    if (publishStatus !== "failed" && publishStatus !== "unknown") return;
    const { publishCooldownUntilMs } = useIdentity.getState();
    const delayMs = nextBackoffMs(attempts.current, publishCooldownUntilMs, Date.now());
    const timer = setTimeout(() => {
      attempts.current += 1;
      retry();
    }, delayMs);
    // A new status or leaving the screen cancels the planned attempt.
    return () => clearTimeout(timer);
  }, [publishStatus]);

  useEffect(
    () =>
      appState.onChange((status) => {
        const { publishCooldownUntilMs } = useIdentity.getState();
        // Coming back skips the growing pause, but not a cooldown that is still running.
        if (status === "active" && (publishCooldownUntilMs ?? 0) <= Date.now()) retry();
      }),
    [],
  );
}
