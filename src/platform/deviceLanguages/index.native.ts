/*
 * Gives the phone's language codes in its order; duplicates stay.
 */
import { getLocales } from "expo-localization";
import type { DeviceLanguages } from "./types";

export const deviceLanguages: DeviceLanguages = () =>
  getLocales().flatMap(({ languageCode }) => languageCode?.toLowerCase() ?? []);
