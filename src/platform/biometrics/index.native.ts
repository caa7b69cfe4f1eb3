import * as LocalAuthentication from "expo-local-authentication";
import type { Biometrics } from "./types";

const GIVEN_UP: ReadonlySet<string> = new Set(["user_cancel", "user_fallback", "app_cancel"]);

export const biometrics: Biometrics = {
  async enrolled() {
    const { hasHardwareAsync, isEnrolledAsync, supportedAuthenticationTypesAsync } =
      LocalAuthentication;
    if (!(await hasHardwareAsync()) || !(await isEnrolledAsync())) return null;
    const kinds = await supportedAuthenticationTypesAsync().catch((): number[] => []);
    const { FACIAL_RECOGNITION } = LocalAuthentication.AuthenticationType;
    return kinds.includes(FACIAL_RECOGNITION) ? "face" : "fingerprint";
  },

  async ask(promptMessage, pinLabel) {
    const result = await LocalAuthentication.authenticateAsync({
      promptMessage,
      cancelLabel: pinLabel, // Android shows no other button
      disableDeviceFallback: true,
    });
    if (result.success) return "ok";
    return GIVEN_UP.has(result.error) ? "fallback" : "failed";
  },
};
