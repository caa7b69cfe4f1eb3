import * as services from "@/runtime/services";
import { resolveActiveLocale, tAsync } from "./language";
import { i18n } from "./translator";

export {
  applyActiveLocale,
  type Locale,
  resolveActiveLocale,
  SUPPORTED_LOCALES,
  tAsync,
  useLocale,
} from "./language";

services.t.register((key, options) => i18n.t(key, { ...options }));
services.resolveActiveLocale.register(resolveActiveLocale);
services.tAsync.register(tAsync);

export default i18n;
