/*
 * Looks the module up once, at load; null where it isn't built in.
 */
import { requireOptionalNativeModule } from "expo";
import type { OrvelWindowContentModule } from "./types";

export const windowContent =
  requireOptionalNativeModule<OrvelWindowContentModule>("OrvelWindowContent");
