import { startSodium } from "../sodium/start";
import { openDatabase } from "../sqlite";
import { CipherMissingError } from "../sqlite/types";

/** What must be ready before the first cryptographic call. Fails in a build that lacks a part. */
export async function bootPlatform(): Promise<void> {
  startSodium();
  await requireCipher();
}

async function requireCipher(): Promise<void> {
  try {
    await (await openDatabase(":memory:")).close();
  } catch (error) {
    if (error instanceof CipherMissingError) throw error; // any other trouble may pass
  }
}
