/*
 * Gets access and position through the browser's geolocation, both by way of `locate`, which turns
 * its callbacks into a promise.
 */
import { guarded } from "../faults";
import type { Location } from "./types";

const LIMIT_MS = 15_000;

const locate = (): Promise<GeolocationPosition> =>
  new Promise((resolve, reject) => {
    navigator.geolocation.getCurrentPosition(resolve, reject, {
      timeout: LIMIT_MS,
      maximumAge: 60_000,
    });
  });

/**
 * An undecided user is asked by requesting a position. When that fails for another reason than a
 * refusal, such as a timeout, access still counts as given.
 */
async function requestAccess(): Promise<boolean> {
  const { state } = await navigator.permissions.query({ name: "geolocation" });
  if (state !== "prompt") return state === "granted";
  return locate().then(
    () => true,
    ({ code }: GeolocationPositionError) => code !== GeolocationPositionError.PERMISSION_DENIED,
  );
}

/** A browser asks for permission with the position, and knows no names of places. */
export const location: Location = {
  requestAccess: () => guarded("location", "requestAccess", requestAccess),
  current: () =>
    guarded("location", "current", async () => {
      const { latitude, longitude, accuracy } = (await locate()).coords;
      return { latitude, longitude, accuracyM: accuracy };
    }),
  nameOf: () => guarded("location", "nameOf", () => null),
};
