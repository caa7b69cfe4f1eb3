import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { deviceLanguages } from "@/platform/deviceLanguages";
import { usePreferences } from "@/store/preferences";
import { ss } from "@/utils/secureStore";
import { i18n } from "./translator";

export const SUPPORTED_LOCALES = ["en", "it", "es"] as const;
export type Locale = (typeof SUPPORTED_LOCALES)[number];

const STORED_CHOICE = "app_language";

const isSupported = (code: string | null): code is Locale =>
  SUPPORTED_LOCALES.some((locale) => locale === code);

function deviceLocale(): Locale {
  try {
    return deviceLanguages().find(isSupported) ?? "en";
  } catch {
    return "en";
  }
}

/** The user's choice, else the device's language. Never fails. */
export async function resolveActiveLocale(): Promise<Locale> {
  const stored = await ss.get(STORED_CHOICE).catch(() => null);
  return isSupported(stored) ? stored : deviceLocale();
}

/** A text outside the screens, in the user's language even where no screen has ever been shown. */
export async function tAsync(key: string, options?: Record<string, unknown>): Promise<string> {
  return i18n.t(key, { lng: await resolveActiveLocale(), ...options });
}

let isApplied = false;

/** Switches the screens to the user's language: at the start, and later only by a choice. */
export async function applyActiveLocale(): Promise<void> {
  if (isApplied) return;
  const locale = await resolveActiveLocale();
  if (isApplied) return; // chosen while the stored choice was being read
  isApplied = true;
  if (locale !== i18n.language) await i18n.changeLanguage(locale);
}

async function setLocale(locale: Locale): Promise<void> {
  isApplied = true;
  await i18n.changeLanguage(locale);
  await ss.set(STORED_CHOICE, locale).catch(() => {});
  await usePreferences.getState().set("language", locale);
}

/** The screens' language and the way to change it. */
export function useLocale(): { locale: string; setLocale: (locale: Locale) => Promise<void> } {
  const { i18n: translator } = useTranslation();
  useEffect(() => {
    void applyActiveLocale();
  }, []);
  return { locale: translator.language, setLocale };
}
