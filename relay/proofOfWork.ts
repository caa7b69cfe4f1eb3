/*
 * Hands out random challenges that stay open for ten minutes, and accepts a nonce if the SHA-256
 * of challenge and nonce starts with enough zero bits. `challenge` and `check` share the map of
 * open challenges, which the first also clears of expired ones.
 */
import { randomBytes } from "node:crypto";
import { Refusal } from "./input";
import { sha256 } from "./signatures";

const CHALLENGE_LIFETIME_MS = 10 * 60_000;

export interface WorkChallenge {
  challenge: string;
  difficulty: number;
}

/** Hands out puzzles for one purpose and takes each solution once. */
export class ProofOfWork {
  private readonly open = new Map<string, number>();

  constructor(
    private readonly difficulty: number,
    private readonly now: () => number,
  ) {}

  challenge(): WorkChallenge {
    for (const [old, expiresAt] of this.open) {
      // A Map iterates in insertion order and all challenges live equally long, so the first
      // unexpired one ends the search.
      if (expiresAt > this.now()) break; // the rest is younger
      this.open.delete(old);
    }
    const challenge = randomBytes(16).toString("hex");
    this.open.set(challenge, this.now() + CHALLENGE_LIFETIME_MS);
    return { challenge, difficulty: this.difficulty };
  }

  check(challenge: unknown, nonce: unknown): void {
    const expiresAt = this.open.get(String(challenge)) ?? 0;
    // Removed before the verdict, so a wrong nonce uses the challenge up as well.
    this.open.delete(String(challenge));
    if (expiresAt <= this.now()) throw new Refusal("pow_challenge_unknown", 403);
    const isNonce = typeof nonce === "string" && /^[0-9a-f]{8}$/.test(nonce);
    if (!isNonce || leadingZeroBits(sha256(`${challenge}${nonce}`)) < this.difficulty) {
      throw new Refusal("pow_invalid", 403);
    }
  }
}

export function leadingZeroBits(digest: Uint8Array): number {
  const first = digest.findIndex((byte) => byte !== 0);
  // For bytes 00 0f, `first` is 1 and `clz32(15)` is 28, so the result is 8 + 28 - 24 = 12. The 24
  // takes off the bits that a byte lacks to 32.
  return first < 0 ? digest.length * 8 : first * 8 + Math.clz32(digest[first] ?? 0) - 24;
}
