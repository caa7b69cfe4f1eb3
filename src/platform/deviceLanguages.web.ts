/*
 * Cuts the browser's language tags down: "pt-BR" becomes "pt".
 */
import type { DeviceLanguages } from "./deviceLanguages.types";

export const deviceLanguages: DeviceLanguages = () =>
  (globalThis.navigator?.languages ?? []).flatMap((tag) => tag.split("-")[0]?.toLowerCase() ?? []);
