/*
 * Takes the language codes from expo-localization, leaving out locales that have none.
 */
import { getLocales } from "expo-localization";
import type { DeviceLanguages } from "./deviceLanguages.types";

export const deviceLanguages: DeviceLanguages = () =>
  getLocales().flatMap(({ languageCode }) => languageCode?.toLowerCase() ?? []);
