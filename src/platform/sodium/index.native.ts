import { requireOptionalNativeModule } from "expo";
import { ORVEL_EFAIL, type OrvelSodiumModule } from "./types";

/** Without the module nothing starts, and the app says so. */
const missing = { init: () => ORVEL_EFAIL } as OrvelSodiumModule;

export const OrvelSodium = requireOptionalNativeModule<OrvelSodiumModule>("OrvelSodium") ?? missing;
