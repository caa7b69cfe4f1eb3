import { appState } from "@/platform/appState";
import { interruptible } from "@/platform/time/interruption";
import { giveUpAfter } from "@/platform/time/timers";
import type { TorStatus } from "@/platform/tor/types";
import { onTorStatus, startTor, torStatus } from "./tor";
import { useTorConnection } from "./torSettings";

/** Tor needs up to a minute until it is on, and tells how far it is. */

const PATIENCE_MS = 20_000;
/** From here on Tor loads a long list, and tells of nothing meanwhile. */
const LIST_PROGRESS = 15;
const LIST_PATIENCE_MS = 60_000;

const listeners = new Set<() => void>();
/** By the present way, since Tor was on: one that begins anew all the time doesn't get on. */
let furthest = 0;

useTorConnection.subscribe((now, before) => {
  if (now.transport !== before.transport) furthest = 0;
  if (now.progress <= Math.max(before.progress, furthest)) return;
  furthest = now.progress < 100 ? now.progress : 0;
  for (const listener of [...listeners]) listener();
});

/** It may have been ended while the app was away. */
const forgetFurthest = (): void => {
  furthest = 0;
};
appState.onChange(forgetFurthest);
appState.onTimersChange(forgetFurthest);

/** Each time that Tor has got further, and not when the same is told again. */
export function onTorGettingOn(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** How long Tor may be silent now, before it counts as stuck. */
export function torPatienceMs(): number {
  const { progress } = useTorConnection.getState();
  return progress >= LIST_PROGRESS && progress < 100 ? LIST_PATIENCE_MS : PATIENCE_MS;
}

const untilOnOrStuck = (): Promise<boolean> =>
  new Promise((resolve) => {
    let callOff = () => {};
    const wait = () => {
      callOff();
      callOff = giveUpAfter(torPatienceMs(), () => end(false));
    };
    const end = (isOn: boolean) => {
      callOff();
      for (const stop of stopListening) stop();
      resolve(isOn);
    };
    const endIfOn = ({ state }: TorStatus) => {
      if (state === "on") end(true);
    };
    const stopListening = [onTorStatus(endIfOn), onTorGettingOn(wait)];
    wait();
    void torStatus().then(endIfOn); // it may have come up just before
  });

/**
 * Starts Tor, and waits as long as it gets on. Gives whether it is on: what follows fails else, as it does
 * without a network. Not for what waits by itself until then.
 */
export async function startTorAndWait(): Promise<boolean> {
  const { state } = await startTor();
  return state === "on" || interruptible(untilOnOrStuck);
}
