import { appState } from "../appState";
import { afterOthers } from "../turns";
import { interruptible } from "./interruption";
import { runAt } from "./timers";

/** The longest time for which the clock is asked again and again. */
const MAX_WATCH_MS = 2_000;

/**
 * Where no timer runs, the clock is asked again and again: others may be waiting for us. That costs a
 * whole core, so what takes longer ends when something wakes the app, or on its return.
 */
const passTime = (ms: number): Promise<void> =>
  new Promise((resolve) => {
    const endsAt = performance.now() + ms;
    let isOver = false;
    let isWatching = false;
    const end = () => {
      isOver = true;
      clearTimeout(timer);
      forgetDate();
      stopListening();
      resolve();
    };
    const watch = () => {
      const leftMs = endsAt - performance.now();
      isWatching = !isOver && !appState.hasTimers() && leftMs <= MAX_WATCH_MS;
      if (!isWatching) return;
      if (leftMs <= 0) end();
      else afterOthers(watch);
    };
    const timer = setTimeout(end, ms);
    const forgetDate = runAt(Date.now() + ms, end); // the phone may sleep meanwhile
    const stopListening = appState.onTimersChange(() => void (isWatching || watch()));
    watch();
  });

/**
 * Ends in the background too, in time if it is short or the system has given the app work. Without a
 * time, the others that wait for the application's thread come first.
 */
export const pause = (ms = 0): Promise<void> =>
  interruptible(() => (ms > 0 ? passTime(ms) : new Promise(afterOthers)));

/** Begins something after a while, unless everything is deleted before. */
export const later = (ms: number, begin: () => void): void => void pause(ms).then(begin, () => {});
