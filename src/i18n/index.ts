import { i18n } from "./translator";

export {
  applyActiveLocale,
  type Locale,
  resolveActiveLocale,
  SUPPORTED_LOCALES,
  tAsync,
  useLocale,
} from "./language";

export default i18n;
