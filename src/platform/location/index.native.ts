import { requestForegroundPermissionsAsync, reverseGeocodeAsync } from "expo-location";
import { LocationProfile, Location as phone } from "expo-location/next";
import { MINUTE_MS } from "@/utils/durations";
import { guarded } from "../faults";
import type { FoundPosition, Location } from "./types";

/** Less than its callers wait. */
const LIMIT_S = 15;
/** When nothing new has come by then, the phone gives the last place that it knows. */
const MAX_AGE_MS = 2 * MINUTE_MS;

/** Google's services are asked where there are any, and Android itself elsewhere. */
async function locate(): Promise<FoundPosition> {
  // Any less accurate profile leaves out GPS, and without Google's services there may be nothing else.
  const found = await phone.getPosition({ profile: LocationProfile.FITNESS, timeout: LIMIT_S });
  if (!found || Date.now() - found.timestamp > MAX_AGE_MS) throw new Error("no position");
  return { ...found.coordinates, accuracyM: found.horizontalAccuracy ?? 0 };
}

export const location: Location = {
  requestAccess: () =>
    guarded(
      "location",
      "requestAccess",
      async () => (await requestForegroundPermissionsAsync()).granted,
    ),
  current: () => guarded("location", "current", locate),
  nameOf: ({ latitude, longitude }) =>
    guarded(
      "location",
      "nameOf",
      async () => (await reverseGeocodeAsync({ latitude, longitude }))[0] ?? null,
    ),
};
