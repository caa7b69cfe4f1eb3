import { readAgain } from "@/platform/time/readAgain";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { inTurn } from "@/utils/inTurn";
import { isCount, isNumber, parseRecord } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { twoDigits } from "@/utils/twoDigits";

/** How often the PIN was wrong, over restarts, and how long nobody may try. */

export const MAX_PIN_ATTEMPTS = 5;

const ITEM = "orvel.lock.attempts.v1";
const SECOND_MS = 1_000;
const NOTING_LIMIT_MS = 1_000;
/** From the fifth wrong PIN on. */
const COOLDOWNS_MS = [30, 60, 300, 900].map((seconds) => seconds * SECOND_MS);

export interface AttemptsState {
  /** Wrong PINs since the last right one: the waits grow with them, whatever opens the app. */
  count: number;
  /** Epoch ms. */
  lockedUntilMs: number | null;
  /** Those since the app was last opened, also by a finger: so many in a row may wipe the phone. */
  sinceOpened: number;
  /** See `takeFreeTry`. */
  hasTriedFree?: boolean;
}

export const NO_ATTEMPTS: AttemptsState = { count: 0, lockedUntilMs: null, sinceOpened: 0 };

export function cooldownMsForCount(count: number): number {
  const place = count - MAX_PIN_ATTEMPTS;
  return place < 0 ? 0 : (COOLDOWNS_MS[Math.min(place, COOLDOWNS_MS.length - 1)] ?? 0);
}

/** "0:30" */
export function formatCooldown(seconds: number): string {
  const minutes = Math.floor(seconds / 60);
  return `${minutes}:${twoDigits(Math.floor(seconds % 60))}`;
}

/** What the storage hasn't taken: until the process ends it holds all the same. */
let unstored: AttemptsState | null = null;

async function store(state: AttemptsState): Promise<void> {
  unstored = state;
  await ss.set(ITEM, JSON.stringify(state));
  if (unstored === state) unstored = null;
}

/** Fails when the item can't be read: that isn't a clean record. */
export async function loadAttemptsState(now = Date.now()): Promise<AttemptsState> {
  const known: Record<string, unknown> = { ...(unstored ?? parseRecord(await ss.get(ITEM))) };
  const { count, lockedUntilMs, sinceOpened, hasTriedFree } = known;
  const failures = isNumber(count) && count >= 0 ? Math.floor(count) : 0;
  const state: AttemptsState = {
    count: failures,
    lockedUntilMs: isNumber(lockedUntilMs) ? lockedUntilMs : null,
    // Earlier versions didn't know: theirs may be weeks old, and must not wipe the phone.
    sinceOpened: isCount(sinceOpened) ? sinceOpened : 0,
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
  store(state).catch(() => {});

const change = (next: (state: AttemptsState) => AttemptsState): Promise<void> =>
  inTurn(locks.item(ITEM), async () => store(next(await loadAttemptsState())));

/** Before each try. Fails when a wrong PIN couldn't be counted over a restart. */
export const needCountedTry = (): Promise<void> => change((state) => state);

/** Gives what is known from now on, also when it can't be stored. `known` is for when it can't be read. */
export const countWrongPin = (known: AttemptsState): Promise<AttemptsState> =>
  inTurn(locks.item(ITEM), async () => {
    const before = await readAgain(loadAttemptsState).catch(() => known);
    const count = before.count + 1;
    const waitMs = cooldownMsForCount(count);
    const lockedUntilMs = waitMs > 0 ? Date.now() + waitMs : null;
    const state = { count, lockedUntilMs, sinceOpened: before.sinceOpened + 1 };
    await saveAttemptsState(state);
    return state;
  });

/** Nobody waits for long to get in: it may be noted later. */
const noteOpening = (note: () => Promise<void>): Promise<void> =>
  withTimeLimit(NOTING_LIMIT_MS, "", note).catch(() => {});

/** After a right PIN. What the storage doesn't take at once follows with the slips that came since. */
export const resetAttempts = (): Promise<void> =>
  noteOpening(() =>
    inTurn(locks.item(ITEM), () => store(NO_ATTEMPTS)).catch(() => readAgain(needCountedTry)),
  );

/** The waits stay: between two openings by a finger, somebody else could go on trying PINs. */
export const noteOpenedByFinger = (): Promise<void> =>
  noteOpening(() => readAgain(() => change((state) => ({ ...state, sinceOpened: 0 }))));

/**
 * For digits that don't count when they are wrong: allowed once between two PINs that do, also over
 * restarts. Fails when that can't be noted.
 */
export const takeFreeTry = (): Promise<boolean> =>
  inTurn(locks.item(ITEM), async () => {
    const state = await loadAttemptsState();
    if (state.hasTriedFree) return false;
    await store({ ...state, hasTriedFree: true });
    return true;
  });
