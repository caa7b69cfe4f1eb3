import { startSodium } from "../sodium/start";

/** What must be ready before the first cryptographic call. */
export async function bootPlatform(): Promise<void> {
  startSodium();
}
