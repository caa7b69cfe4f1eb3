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
    const result = await askAnew({
      promptMessage,
      cancelLabel: pinLabel, // Android shows no other button
      disableDeviceFallback: true,
    });
    if (result.success) return "ok";
    return GIVEN_UP.has(result.error) ? "fallback" : "failed";
  },
};

const DOUBLE_TAP_MS = 1_000;
/** By the clock that can't be set. */
let openSince = Number.NEGATIVE_INFINITY;

/**
 * The package refuses to ask while an earlier question is open, and that one stays open for good when
 * Android closes the window under it. So it is given up, unless it has just been asked.
 */
async function askAnew(options: LocalAuthentication.LocalAuthenticationOptions) {
  const earlier = openSince;
  openSince = performance.now();
  const result = await LocalAuthentication.authenticateAsync(options);
  if (result.success || result.error !== "app_cancel") return result;
  if (performance.now() - earlier < DOUBLE_TAP_MS) {
    openSince = earlier;
    return result;
  }
  await LocalAuthentication.cancelAuthenticate();
  return LocalAuthentication.authenticateAsync(options);
}
