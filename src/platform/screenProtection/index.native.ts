import { allowScreenCaptureAsync, preventScreenCaptureAsync } from "expo-screen-capture";
import type { ScreenProtection } from "./types";

export const screenProtection: ScreenProtection = {
  preventCapture: (key, isOn) =>
    isOn ? preventScreenCaptureAsync(key) : allowScreenCaptureAsync(key),
};
