import { appState } from "../appState";

/**
 * Android runs no timer while the app is in the background, unless the system has given it work, and
 * none counts the time in which the phone sleeps. On the return all late ones run at once, before
 * anything new can arrive. What may be late takes a plain timer, or a `pause`; here is what may not.
 * Both functions return the one that calls it off.
 *
 * The clock may be wrong, or set at any moment. What others go by as well, such as the day of a mailbox,
 * takes `relayNow` (`net/relayClock.ts`), and `net/expiryClock.ts` knows whether a message's time is over.
 */

/** Later than the timers of a page that isn't shown ever are. */
const STOOD_STILL_MS = 120_000;
const LONGEST_WAIT_MS = 60_000;

/** Begin the limits anew. */
const limits = new Set<() => void>();
/** Run what is due. */
const dates = new Set<() => void>();

/**
 * For others who let us wait. The limit begins anew when the app returns: what was on its way may
 * arrive only now.
 */
export function giveUpAfter(limitMs: number, giveUp: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const begin = () => {
    clearTimeout(timer);
    const endsAt = Date.now() + limitMs;
    timer = setTimeout(() => {
      if (Date.now() - endsAt > STOOD_STILL_MS) return begin();
      callOff();
      giveUp();
    }, limitMs);
  };
  const callOff = () => {
    clearTimeout(timer);
    limits.delete(begin);
  };
  limits.add(begin);
  begin();
  return callOff;
}

/** For what has a date, in epoch ms. Never runs before this function has ended. */
export function runAt(time: number, run: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const runIfDue = () => {
    if (Date.now() < time) return;
    callOff();
    run();
  };
  const wait = () => {
    const leftMs = Math.max(0, time - Date.now());
    const look = () => (Date.now() < time ? wait() : runIfDue());
    timer = setTimeout(look, Math.min(leftMs, LONGEST_WAIT_MS));
  };
  const callOff = () => {
    clearTimeout(timer);
    dates.delete(runIfDue);
  };
  dates.add(runIfDue);
  wait();
  return callOff;
}

/** To be called by whatever wakes the app in the background. */
export function lookAtClock(): void {
  for (const runIfDue of [...dates]) runIfDue();
}

appState.onChange((status) => {
  if (status !== "active") return;
  for (const begin of [...limits]) begin();
  lookAtClock();
});
appState.onTimersChange(lookAtClock); // also when the system wakes the app for some work
