import { OrvelSodium } from "../sodium";
import { ORVEL_OK } from "./types";

/** Once, before the first call of any other operation. */
export function startSodium(): void {
  if (OrvelSodium.init() !== ORVEL_OK) {
    throw new Error("orvel-sodium: libsodium failed to initialize");
  }
}
