import {
  Accuracy,
  getCurrentPositionAsync,
  getProviderStatusAsync,
  requestForegroundPermissionsAsync,
  reverseGeocodeAsync,
} from "expo-location";
import { guarded } from "../faults";
import type { FoundPosition, Location } from "./types";

async function locate(): Promise<FoundPosition> {
  // Without the networks around, which Google knows, only GPS is left, and less accuracy doesn't ask it.
  const { networkAvailable } = await getProviderStatusAsync();
  const { coords } = await getCurrentPositionAsync({
    accuracy: networkAvailable ? Accuracy.Balanced : Accuracy.High,
    // Otherwise the phone asks each time to let Google help, and fails for whoever refuses.
    mayShowUserSettingsDialog: false,
  });
  const { latitude, longitude, accuracy } = coords;
  return { latitude, longitude, accuracyM: accuracy ?? 0 };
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
