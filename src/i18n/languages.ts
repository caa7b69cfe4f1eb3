/*
 * Ties each supported locale to its texts and the key of its name; a locale without an entry, or a
 * missing text, fails to compile.
 */
import type { Locale } from "@/types/locale";
import { en } from "./en";
import { es } from "./es";
import { it } from "./it";
import type { Translation } from "./table";

interface Language {
  texts: Translation<typeof en>;
  /** The key of its own name. */
  nameKey: `privacy.${keyof typeof en.privacy}`;
}

export const LANGUAGES: Record<Locale, Language> = {
  en: { texts: en, nameKey: "privacy.languageEnglish" },
  it: { texts: it, nameKey: "privacy.languageItalian" },
  es: { texts: es, nameKey: "privacy.languageSpanish" },
};
