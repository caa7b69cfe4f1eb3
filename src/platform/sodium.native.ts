/*
 * Fetches the native crypto module; the import itself throws where it is absent.
 */
import { requireNativeModule } from "expo";
import type { OrvelSodiumModule } from "./sodium.types";

export const OrvelSodium = requireNativeModule<OrvelSodiumModule>("OrvelSodium");
