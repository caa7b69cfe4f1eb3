import type { i18n as translator } from "@/i18n/translator";
import { type Locale, SUPPORTED_LOCALES } from "@/types/locale";
import { WORDLIST_256 } from "@/wordlist256";
import { expo } from "./expo";
import type { AndroidApp } from "./phone";

/**
 * Finds texts that don't come from the table of the language that the app speaks. In its tables each
 * language gets letters of its own: what stands in Latin ones then comes from no table, and what has
 * those of another language from the wrong one.
 */

const ALPHABETS: Record<Locale, { a: string; letters: RegExp }> = {
  en: { a: "а", letters: /\p{Script=Cyrillic}+/gu },
  it: { a: "ա", letters: /\p{Script=Armenian}+/gu },
  es: { a: "ა", letters: /\p{Script=Georgian}+/gu },
};

type Table = { [key: string]: string | Table };

/** But for placeholders: what will stand there has letters of its own. */
const transcribe = (text: string, a: string): string =>
  text.normalize("NFD").replace(/\{\{\w+\}\}|\p{M}|[a-z]/giu, (part) => {
    const place = part.toLowerCase().charCodeAt(0) - "a".charCodeAt(0);
    if (part.length > 1) return part;
    return /\p{M}/u.test(part) ? "" : String.fromCharCode(a.charCodeAt(0) + place);
  });

const transcribeAll = (table: Table, a: string): Table =>
  Object.fromEntries(
    Object.entries(table).map(([key, text]) => [
      key,
      typeof text === "string" ? transcribe(text, a) : transcribeAll(text, a),
    ]),
  );

/** In small letters. What has digits is a code. */
const wordsIn = (text: string): string[] =>
  text.toLowerCase().match(/(?<![\p{L}\d])\p{L}{2,}(?![\p{L}\d])/gu) ?? [];

function calendarOf(language: Locale): Set<string> {
  const days = Array.from(
    { length: 12 },
    (_, month) => new Date(2026, month, month + 1, 2 * month),
  );
  const formats: Intl.DateTimeFormatOptions[] = [
    { dateStyle: "full", timeStyle: "short" },
    { weekday: "short", month: "short", day: "numeric" },
  ];
  const texts = formats.flatMap((format) =>
    days.map((day) => day.toLocaleString(language, format)),
  );
  return new Set(wordsIn(texts.join(" ")));
}

/** Codes, and names that are the same everywhere. */
const NO_WORDS = [
  /\b(did:key:|corvane:\/\/|https?:\/\/)\S*/g,
  /^\d\d:\d\d:\d\d .*$/gm, // the log of the connection
  /\bobfs4 .*/g,
  /\[[\w:]+\]/g, // markers that a chat doesn't read
  /\b[\dA-Z]{3}-[\dA-Z]{4}(-[\dA-Z]{4})?\b/g, // of people, and the names that they begin with
  /\b[\da-hjkmnp-tv-z]{11}\b/g,
  /\b([\dA-Z]{4} ){4}[\dA-Z]{4}\b/g, // fingerprints
  /[\w+/]{4}-[\w+/]{4}/g,
  /\b[\da-f]{4}\b/g,
  /[\w+/]{20,}=*/g,
  /\b(Corvane|Android|E2EE|Mesh|SRTP|Curve25519|GIF|QR|UTC|EN|IT|ES)\b/gi,
];

/** What a screen reader spells out where a name belongs. */
const COLOUR_CODE = /#[\da-f]{6}/i;

/** The phone's own, which the app speaks until it is told otherwise. */
let spoken: Locale = "en";
Object.assign(expo.modules.ExpoLocalization as object, {
  getLocales: () => [{ languageCode: spoken, languageTag: spoken }],
});

/** To be imported before the app starts. */
export function createWordFinder({ inApp }: AndroidApp) {
  const i18n = inApp<typeof translator>("i18n");
  for (const language of SUPPORTED_LOCALES) {
    const table = i18n.getResourceBundle(language, "translation") as Table;
    const written = transcribeAll(table, ALPHABETS[language].a);
    i18n.addResourceBundle(language, "translation", written, true, true);
  }
  const known = new Set(WORDLIST_256);
  const knownTexts = new Set<string>();
  const calendars = new Map(SUPPORTED_LOCALES.map((language) => [language, calendarOf(language)]));

  return {
    async speak(language: Locale): Promise<void> {
      spoken = language;
      await i18n.changeLanguage(language);
    },

    /** Names, and what people have written. */
    know(words: string, texts: readonly string[]): void {
      for (const word of wordsIn(words)) known.add(word);
      for (const text of texts) knownTexts.add(text);
    },

    /** With "…" for what comes from the table. */
    foreignOf(texts: readonly string[]): string[] {
      const isForeign = (word: string) => !known.has(word) && !calendars.get(spoken)?.has(word);
      const foreign = texts
        .map((text) => text.replace(ALPHABETS[spoken].letters, "…"))
        .filter((text) => {
          if (knownTexts.has(text.replace(/^…: /, ""))) return false;
          if (COLOUR_CODE.test(text)) return true;
          const rest = NO_WORDS.reduce((left, pattern) => left.replace(pattern, " "), text);
          return wordsIn(rest).some(isForeign);
        });
      return [...new Set(foreign)];
    },
  };
}
