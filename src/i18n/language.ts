import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { appState } from "@/platform/appState";
import { deviceLanguages } from "@/platform/deviceLanguages";
import { lockLanguage, usePreferences } from "@/store/preferences";
import { type Locale, SUPPORTED_LOCALES } from "@/types/locale";
import { ss } from "@/utils/secureStore";
import { i18n } from "./translator";

export { type Locale, SUPPORTED_LOCALES };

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

async function storedLocale(): Promise<Locale | null> {
  const [stored, ofLock = stored] = await Promise.all([ss.get(STORED_CHOICE), lockLanguage()]);
  return isSupported(ofLock) ? ofLock : null;
}

/** Since the start, stored or not: nothing else changes the language any more. */
let chosen: Locale | null = null;

/** The user's choice, else the device's language. Never fails. */
export async function resolveActiveLocale(): Promise<Locale> {
  return chosen ?? (await storedLocale().catch(() => null)) ?? deviceLocale();
}

/** A text outside the screens, in the user's language even where no screen has ever been shown. */
export async function tAsync(key: string, options?: Record<string, unknown>): Promise<string> {
  return i18n.t(key, { lng: await resolveActiveLocale(), ...options });
}

async function speak(resolve: () => Promise<Locale>): Promise<void> {
  if (chosen) return;
  const locale = await resolve();
  if (chosen) return; // while the stored choice was being read
  if (locale !== i18n.language) await i18n.changeLanguage(locale);
}

/** Switches the screens to the user's language at the start. */
export const applyActiveLocale = (): Promise<void> => speak(resolveActiveLocale);

/** Later, where a choice that can't be read is no reason to leave its language. */
const refreshLocale = (): Promise<void> =>
  speak(async () => (await storedLocale()) ?? deviceLocale()).catch(() => {});

appState.onChange((status) => {
  if (status === "active") void refreshLocale(); // the phone may have another language by now
});

async function setLocale(locale: Locale): Promise<void> {
  chosen = locale;
  const { duressActive, set } = usePreferences.getState();
  await Promise.all([
    i18n.changeLanguage(locale),
    duressActive || ss.set(STORED_CHOICE, locale).catch(() => {}),
    set("language", locale),
  ]);
}

let beforeDecoy: { chosen: Locale | null; spoken: string } | null = null;

// What is chosen in the decoy holds there alone.
usePreferences.subscribe(({ duressActive, language }, before) => {
  if (duressActive !== before.duressActive) {
    if (duressActive) {
      beforeDecoy = { chosen, spoken: i18n.language };
    } else if (beforeDecoy) {
      chosen = beforeDecoy.chosen;
      void i18n.changeLanguage(beforeDecoy.spoken);
      beforeDecoy = null;
    }
  } else if (language !== before.language && language !== chosen) {
    if (!duressActive) void refreshLocale();
    else if (isSupported(language)) {
      chosen = language; // earlier, in the same decoy
      void i18n.changeLanguage(language);
    }
  }
});

/** The screens' language and the way to change it. */
export function useLocale(): { locale: Locale; setLocale: (locale: Locale) => Promise<void> } {
  const { i18n: translator } = useTranslation();
  useEffect(() => {
    void refreshLocale();
  }, []);
  return { locale: isSupported(translator.language) ? translator.language : "en", setLocale };
}
