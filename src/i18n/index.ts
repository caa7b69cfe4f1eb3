import { i18n } from "./translator";

/**
 * Every text that somebody sees, hears or gets comes from the tables here; `test/native/languages.test.ts`
 * fails on any other. A failure is told with `reasonOf`, a date with `writtenTime`. What the app writes
 * into a message stays in its sender's language.
 */

export {
  applyActiveLocale,
  type Locale,
  resolveActiveLocale,
  SUPPORTED_LOCALES,
  tAsync,
  useLocale,
} from "./language";

export default i18n;
