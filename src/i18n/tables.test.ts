/*
 * Compares the language tables with each other and with the code that uses them. The nested tables
 * are flattened into pairs of dotted key and text, which the first two tests compare between
 * languages. The last one searches the source files for quoted keys and looks them up in the
 * English table.
 */
import { expect, test } from "vitest";
import { sourceFiles } from "../../test/sourceFiles";
import { en } from "./en";
import { LANGUAGES } from "./languages";

interface Table {
  readonly [key: string]: string | Table;
}

/**
 * Goes down recursively and lengthens the path: { chat: { gifFailed: "…" } } gives
 * ["chat.gifFailed", "…"].
 */
const textsOf = (table: Table, path = ""): [string, string][] =>
  Object.entries(table).flatMap(([key, value]) =>
    typeof value === "string" ? [[path + key, value]] : textsOf(value, `${path}${key}.`),
  );

const english = new Map(textsOf(en));
/**
 * Sorted, because another language may put the same placeholders in another order; repeated ones
 * stay, so their count matters too.
 */
const sorted = (matches: Iterable<RegExpMatchArray>) => [...matches].map(([match]) => match).sort();
const placeholders = (text: string) => sorted(text.matchAll(/{{\w+}}/g));
/**
 * "1.5" and "1,5" both give 1 and 5, so a decimal comma is no difference.
 */
const numbers = (text: string) => sorted(text.matchAll(/\d+/g));

test.each(Object.entries(LANGUAGES))(
  '"%s" says everything that English says, with the same placeholders and numbers',
  (_, language) => {
    const texts = textsOf(language.texts);
    expect(texts.map(([key]) => key).sort()).toEqual([...english.keys()].sort());
    for (const [key, text] of texts) {
      // The keys were found equal above, so the empty fallback only satisfies the type.
      const original = english.get(key) ?? "";
      expect(text.trim(), key).not.toBe("");
      expect(placeholders(text), key).toEqual(placeholders(original));
      expect(numbers(text), key).toEqual(numbers(original));
    }
  },
);

/** Names, forms of addresses, and words that two languages share. */
const SAME_EVERYWHERE: ReadonlySet<string> = new Set([
  ...["ORVEL ID", "Orvel ID", "EN | IT", "E2EE · MESH", "GIF / sticker", "Open source"],
  ...["XXX-XXXX-XXXX", "corvane://group/v1/…", "corvane://channel/…", "xxxxxxxx…xxxx.onion"],
  ...["QR · LINK · ID", "Dispositivo Android"],
  "Language / Lingua", // for whoever doesn't read the language that is set
]);

test("no text of several words stands in the tables of two languages", () => {
  const wordsOf = (text: string) => text.replace(/{{\w+}}/g, "").match(/\p{L}{2,}/gu) ?? [];
  const tables = Object.values(LANGUAGES).map((language) => {
    const texts = textsOf(language.texts).map(([, text]) => text);
    // A set for each language, so a text that one language uses twice is not reported. Single
    // words are left out, as languages often share them.
    return new Set(texts.filter((text) => wordsOf(text).length > 1 && !SAME_EVERYWHERE.has(text)));
  });
  const all = tables.flatMap((texts) => [...texts]);
  expect(all.filter((text, place) => all.indexOf(text) !== place)).toEqual([]);
});

test("every key that the code names exists", () => {
  // A text with plural forms is named in the code without its ending.
  const isKey = (name: string) => english.has(name) || english.has(`${name}_other`);
  const groups = Object.keys(en).join("|");
  // Finds only whole keys in double quotes that begin with a group of the English table; a key put
  // together at run time is not checked.
  const keyLike = new RegExp(`"((?:${groups})\\.[\\w.]+)"`, "g");
  const unknown = sourceFiles().flatMap(({ path, code }) => {
    if (!/translate|i18n|tAsync/.test(code)) return [];
    return [...code.matchAll(keyLike)]
      .map(([, name = ""]) => name)
      .filter((name) => !isKey(name))
      .map((name) => `${path}: ${name}`);
  });
  expect(unknown).toEqual([]);
});
