import { getRandomValues } from "expo-crypto";
import { startSodium } from "./sodium/start";

/** What must be ready before the first cryptographic call. Hermes has no WebCrypto of its own. */
export async function bootPlatform(): Promise<void> {
  const scope = globalThis as { crypto?: { getRandomValues?: unknown } };
  scope.crypto = { ...scope.crypto, getRandomValues };
  startSodium();
}
