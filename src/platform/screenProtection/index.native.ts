import { requireNativeModule } from "expo";
import type { ScreenProtection } from "./types";

/**
 * Of "expo-screen-capture". Its own functions tell the phone of each key only once, but Android
 * forgets it with every window that it makes anew.
 */
interface ScreenCaptureModule {
  preventScreenCapture(): Promise<void>;
  allowScreenCapture(): Promise<void>;
}

const native = requireNativeModule<ScreenCaptureModule>("ExpoScreenCapture");
const keys = new Set<string>();

export const screenProtection: ScreenProtection = {
  async preventCapture(key, isOn) {
    if (isOn) keys.add(key);
    else keys.delete(key);
    await (keys.size > 0 ? native.preventScreenCapture() : native.allowScreenCapture());
  },
};
