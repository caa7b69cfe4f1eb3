import {
  Accuracy,
  getCurrentPositionAsync,
  requestForegroundPermissionsAsync,
  reverseGeocodeAsync,
} from "expo-location";
import type { Location } from "./types";

export const location: Location = {
  requestAccess: async () => (await requestForegroundPermissionsAsync()).granted,
  current: async () => (await getCurrentPositionAsync({ accuracy: Accuracy.Balanced })).coords,
  nameOf: async ({ latitude, longitude }) =>
    (await reverseGeocodeAsync({ latitude, longitude }))[0] ?? null,
};
