/*
 * Turns the browser's motion events, which come in m/s², into a strength in g; a missing axis
 * counts as 0.
 */
import type { Accelerometer } from "./types";

const G = 9.81;

export const accelerometer: Accelerometer = {
  follow(onStrength) {
    const hear = ({ accelerationIncludingGravity: force }: DeviceMotionEvent) =>
      onStrength(Math.hypot(force?.x ?? 0, force?.y ?? 0, force?.z ?? 0) / G);
    globalThis.addEventListener("devicemotion", hear);
    return () => globalThis.removeEventListener("devicemotion", hear);
  },
};
