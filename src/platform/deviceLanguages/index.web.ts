/*
 * Gives the browser's language codes, or none without a navigator.
 */
import type { DeviceLanguages } from "./types";

export const deviceLanguages: DeviceLanguages = () =>
  (globalThis.navigator?.languages ?? []).flatMap((tag) => tag.split("-")[0]?.toLowerCase() ?? []);
