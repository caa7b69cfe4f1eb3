import sodium from "libsodium-wrappers-sumo";
import { startSodium } from "../sodium/start";

/** What must be ready before the first cryptographic call. */
export async function bootPlatform(): Promise<void> {
  await sodium.ready;
  startSodium();
}
