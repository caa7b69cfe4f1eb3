import { isNumber, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { twoDigits } from "@/utils/twoDigits";

/** How often the PIN was wrong, over restarts, and how long nobody may try. */

export const MAX_PIN_ATTEMPTS = 5;

const ITEM = "orvel.lock.attempts.v1";
const SECOND_MS = 1_000;
/** From the fifth wrong PIN on. */
const COOLDOWNS_MS = [30, 60, 300, 900].map((seconds) => seconds * SECOND_MS);

export interface AttemptsState {
  count: number;
  /** Epoch ms. */
  lockedUntilMs: number | null;
  /** See `takeFreeTry`. */
  hasTriedFree?: boolean;
}

const NO_ATTEMPTS: AttemptsState = { count: 0, lockedUntilMs: null };

export function cooldownMsForCount(count: number): number {
  const place = count - MAX_PIN_ATTEMPTS;
  return place < 0 ? 0 : (COOLDOWNS_MS[Math.min(place, COOLDOWNS_MS.length - 1)] ?? 0);
}

/** "0:30" */
export function formatCooldown(seconds: number): string {
  const minutes = Math.floor(seconds / 60);
  return `${minutes}:${twoDigits(Math.floor(seconds % 60))}`;
}

/** Fails when the item can't be read: that isn't a clean record. */
export async function loadAttemptsState(now = Date.now()): Promise<AttemptsState> {
  const { count, lockedUntilMs, hasTriedFree } = parseRecord(await ss.get(ITEM)) ?? {};
  const failures = isNumber(count) && count >= 0 ? Math.floor(count) : 0;
  const state: AttemptsState = {
    count: failures,
    lockedUntilMs: isNumber(lockedUntilMs) ? lockedUntilMs : null,
    ...(hasTriedFree === true && { hasTriedFree }),
  };
  // A clock that was set back must not keep the owner out for longer than the wait itself.
  const latest = now + cooldownMsForCount(failures);
  if ((state.lockedUntilMs ?? 0) <= latest) return state;
  const corrected = { ...state, lockedUntilMs: latest };
  await saveAttemptsState(corrected); // or the wait would begin anew with each look
  return corrected;
}

export const saveAttemptsState = (state: AttemptsState): Promise<void> =>
  ss.set(ITEM, JSON.stringify(state)).catch(() => {});

/** Before each try. Fails when a wrong PIN couldn't be counted over a restart. */
export async function needCountedTry(known: number): Promise<void> {
  const state = await loadAttemptsState();
  await ss.set(ITEM, JSON.stringify({ ...state, count: Math.max(state.count, known) }));
}

export const resetAttempts = (): Promise<void> => saveAttemptsState(NO_ATTEMPTS);

/**
 * For digits that don't count when they are wrong: allowed once between two PINs that do, also over
 * restarts. Fails when that can't be noted.
 */
export async function takeFreeTry(): Promise<boolean> {
  const state = await loadAttemptsState();
  if (state.hasTriedFree) return false;
  await ss.set(ITEM, JSON.stringify({ ...state, hasTriedFree: true }));
  return true;
}
