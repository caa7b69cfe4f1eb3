import { getRandomValues } from "expo-crypto";

/** Hermes has no WebCrypto of its own. */
export async function bootPlatform(): Promise<void> {
  const scope = globalThis as { crypto?: { getRandomValues?: unknown } };
  scope.crypto = { ...scope.crypto, getRandomValues };
}
