/*
 * Looks up the native module, and gives null where the app was built without it.
 */
import { requireOptionalNativeModule } from "expo";
import type { OrvelWakeServiceModule } from "./types";

export const wakeService = requireOptionalNativeModule<OrvelWakeServiceModule>("OrvelWakeService");
