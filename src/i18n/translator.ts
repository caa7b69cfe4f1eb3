import i18next from "i18next";
import { initReactI18next } from "react-i18next";
import { applyPageLanguage } from "@/platform/pageLanguage";
import { LANGUAGES } from "./languages";

/** The one translator of the app. It speaks English until the user's language is applied. */
export const i18n = i18next.createInstance();

i18n.on("languageChanged", applyPageLanguage);

const resources = Object.fromEntries(
  Object.entries(LANGUAGES).map(([locale, { texts }]) => [locale, { translation: texts }]),
);

void i18n.use(initReactI18next).init({
  resources,
  lng: "en",
  fallbackLng: "en",
  nsSeparator: false,
  interpolation: { escapeValue: false },
});
