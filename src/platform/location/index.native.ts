import {
  Accuracy,
  getCurrentPositionAsync,
  requestForegroundPermissionsAsync,
  reverseGeocodeAsync,
} from "expo-location";
import { guarded } from "../faults";
import type { Location } from "./types";

/** Otherwise the phone asks each time to let Google help, and fails for whoever refuses. */
const GPS_TOO = { accuracy: Accuracy.Balanced, mayShowUserSettingsDialog: false };

export const location: Location = {
  requestAccess: () =>
    guarded(
      "location",
      "requestAccess",
      async () => (await requestForegroundPermissionsAsync()).granted,
    ),
  current: () =>
    guarded("location", "current", async () => (await getCurrentPositionAsync(GPS_TOO)).coords),
  nameOf: ({ latitude, longitude }) =>
    guarded(
      "location",
      "nameOf",
      async () => (await reverseGeocodeAsync({ latitude, longitude }))[0] ?? null,
    ),
};
