import i18next from "i18next";
import { initReactI18next } from "react-i18next";
import { applyPageLanguage } from "@/platform/pageLanguage";
import { en } from "./en";
import { es } from "./es";
import { it } from "./it";

/** The one translator of the app. It speaks English until the user's language is applied. */
export const i18n = i18next.createInstance();

i18n.on("languageChanged", applyPageLanguage);

void i18n.use(initReactI18next).init({
  resources: { en: { translation: en }, it: { translation: it }, es: { translation: es } },
  lng: "en",
  fallbackLng: "en",
  nsSeparator: false,
  interpolation: { escapeValue: false },
});
