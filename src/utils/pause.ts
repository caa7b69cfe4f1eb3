import { appState } from "@/platform/appState";
import { afterOthers } from "@/platform/turns";
import { interruptible } from "./interruption";

/** Where no timer runs, the clock is asked again and again: others may be waiting for us. */
const passTime = (ms: number): Promise<void> =>
  new Promise((resolve) => {
    const endsAt = performance.now() + ms;
    let isOver = false;
    const end = () => {
      isOver = true;
      clearTimeout(timer);
      stopListening();
      resolve();
    };
    const watch = () => {
      if (isOver || appState.hasTimers()) return;
      if (performance.now() >= endsAt) end();
      else afterOthers(watch);
    };
    const timer = setTimeout(end, ms);
    const stopListening = appState.onChange(watch);
    watch();
  });

/**
 * Ends in the background too. Without a time, the others that wait for the application's thread come
 * first.
 */
export const pause = (ms = 0): Promise<void> =>
  interruptible(() => (ms > 0 ? passTime(ms) : new Promise(afterOthers)));

/** Begins something after a while, unless everything is deleted before. */
export const later = (ms: number, begin: () => void): void => void pause(ms).then(begin, () => {});
