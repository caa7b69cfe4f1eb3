/*
 * Reduces each expo-sensors reading, already in g, to the length of its vector, whichever way the
 * phone lies.
 */
import { Accelerometer as Sensor } from "expo-sensors";
import type { Accelerometer } from "./types";

const INTERVAL_MS = 100;

export const accelerometer: Accelerometer = {
  follow(onStrength) {
    Sensor.setUpdateInterval(INTERVAL_MS);
    const subscription = Sensor.addListener(({ x, y, z }) => onStrength(Math.hypot(x, y, z)));
    return () => subscription.remove();
  },
};
