import { POW_DIFFICULTY_MAX, powSha256 } from "@/crypto/primitives";
import { interruptible } from "@/platform/time/interruption";
import { utf8 } from "@/utils/encoding";
import { isNumber, isRecord, isText } from "@/utils/json";
import { withoutTrailingSlash } from "./relay";
import { relayFetch } from "./relayFetch";

/** What a relay wants solved before it takes something from a stranger. */
interface PowChallenge {
  challenge: string;
  difficulty: number;
}

const CHALLENGE_LIMIT_MS = 8000;

export const isPowChallenge = (value: unknown): value is PowChallenge =>
  isRecord(value) && isText(value.challenge) && isNumber(value.difficulty);

export async function fetchPowChallengeAt(url: string): Promise<PowChallenge> {
  const response = await relayFetch(withoutTrailingSlash(url), {
    headers: { Accept: "application/json" },
    signal: AbortSignal.timeout(CHALLENGE_LIMIT_MS),
  });
  if (!response.ok) throw new Error(`PoW challenge fetch failed: HTTP ${response.status}`);
  const answer = await response.json();
  if (!isPowChallenge(answer)) throw new Error("PoW challenge: malformed response");
  return { challenge: answer.challenge, difficulty: answer.difficulty };
}

export const fetchPowChallenge = (relayBaseUrl: string): Promise<PowChallenge> =>
  fetchPowChallengeAt(`${withoutTrailingSlash(relayBaseUrl)}/identity/challenge`);

/** The nonce, 8 hexadecimal characters. It is searched off the application's thread. */
export async function solvePoW(challenge: string, difficulty: number): Promise<string> {
  if (!Number.isInteger(difficulty) || difficulty < 0 || difficulty > POW_DIFFICULTY_MAX) {
    throw new Error("PoW: invalid difficulty");
  }
  return interruptible(() => powSha256(utf8(challenge), difficulty));
}

/** Whether the first bits of a digest, from the top of its first byte on, are zero. */
export function hasLeadingZeroBits(digest: Uint8Array, bits: number): boolean {
  const fullBytes = Math.floor(bits / 8);
  if (digest.subarray(0, fullBytes).some((byte) => byte !== 0)) return false;
  return bits % 8 === 0 || (digest[fullBytes] ?? 0) >> (8 - (bits % 8)) === 0;
}
