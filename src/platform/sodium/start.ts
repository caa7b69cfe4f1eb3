import { OrvelSodium } from "../sodium";
import { ORVEL_OK } from "./types";

/** Once, before the first call of any other operation. */
export function startSodium(): void {
  if (OrvelSodium.init() !== ORVEL_OK) {
    throw new Error("orvel-sodium: libsodium failed to initialize");
  }
  // A module that gets copies of the buffers answers "success" and leaves every key at zero.
  const drawn = new Uint8Array(32);
  if (OrvelSodium.randombytes(drawn) !== ORVEL_OK || drawn.every((byte) => byte === 0)) {
    throw new Error("orvel-sodium: the module fills no buffers");
  }
}
