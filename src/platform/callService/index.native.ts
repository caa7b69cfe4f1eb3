/*
 * Looks up the native call service; null where the app lacks it.
 */
import { requireOptionalNativeModule } from "expo";
import type { OrvelCallServiceModule } from "./types";

export const callService = requireOptionalNativeModule<OrvelCallServiceModule>("OrvelCallService");
