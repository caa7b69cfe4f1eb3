import { ProfileChangedError } from "@/db/local";
import type { WireEnvelope } from "@/types/wire";
import type { EnvelopeHandler } from "./envelope";

/**
 * A relay sends an envelope again at the next login, and not before. So one that failed for a passing
 * reason (nobody answered, storage) is kept in memory, and tried again.
 */

const KEPT_LIMIT_CHARS = 10_000_000;
const FIRST_PAUSE_MS = 2000;
const MAX_PAUSE_MS = 600_000;

interface Delivery {
  envelope: WireEnvelope;
  handler: EnvelopeHandler;
  /** Tells the relay that it may forget the envelope. */
  acknowledge(): void;
}

/** Their ids and nonces. */
const kept = new Set<string>();
let keptChars = 0;

/** Hands the envelope over, if need be once more later. */
export async function deliver(delivery: Delivery): Promise<void> {
  if (await isSettled(delivery)) return;
  const { id, nonce } = delivery.envelope;
  const name = `${id} ${nonce}`;
  const size = JSON.stringify(delivery.envelope).length;
  if (kept.has(name) || keptChars + size > KEPT_LIMIT_CHARS) return;
  kept.add(name);
  keptChars += size;
  const forget = () => {
    kept.delete(name);
    keptChars -= size;
  };
  tryLater(delivery, FIRST_PAUSE_MS, forget);
}

/** False when it failed for a reason that may pass. */
async function isSettled({ envelope, handler, acknowledge }: Delivery): Promise<boolean> {
  try {
    if ((await handler(envelope)) !== "retry") acknowledge();
    return true;
  } catch (error) {
    return error instanceof ProfileChangedError; // it comes again when that profile logs in
  }
}

function tryLater(delivery: Delivery, pauseMs: number, forget: () => void): void {
  setTimeout(async () => {
    if (await isSettled(delivery)) forget();
    else tryLater(delivery, Math.min(2 * pauseMs, MAX_PAUSE_MS), forget);
  }, pauseMs);
}
