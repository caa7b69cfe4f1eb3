import {
  Accuracy,
  getCurrentPositionAsync,
  requestForegroundPermissionsAsync,
  reverseGeocodeAsync,
} from "expo-location";
import { guarded } from "../faults";
import type { Location } from "./types";

export const location: Location = {
  requestAccess: () =>
    guarded(
      "location",
      "requestAccess",
      async () => (await requestForegroundPermissionsAsync()).granted,
    ),
  current: () =>
    guarded(
      "location",
      "current",
      async () => (await getCurrentPositionAsync({ accuracy: Accuracy.Balanced })).coords,
    ),
  nameOf: ({ latitude, longitude }) =>
    guarded(
      "location",
      "nameOf",
      async () => (await reverseGeocodeAsync({ latitude, longitude }))[0] ?? null,
    ),
};
