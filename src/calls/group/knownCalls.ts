/** What is remembered of the latest calls, also once they are shown no more. */
const MAX_REMEMBERED = 256;

function remember<Value>() {
  const calls = new Map<string, Value>();
  return {
    get: (callId: string) => calls.get(callId),
    set(callId: string, value: Value): void {
      calls.set(callId, value);
      const [oldest] = calls.keys();
      if (calls.size > MAX_REMEMBERED && oldest) calls.delete(oldest);
    },
    delete: (callId: string) => void calls.delete(callId),
  };
}

/** The user knows of them: no notification follows. */
export const notifiedCalls = remember<true>();

/** Whoever was named first. Anybody can claim it later. */
export const starters = remember<string>();

const RETURNS_AFTER_MS = 10_000;
const endings = remember<{ by: string; at: number }>();

export function finishCall(callId: string, by: string): void {
  endings.set(callId, { by, at: Date.now() });
  starters.delete(callId);
}

/**
 * Heartbeats that were still under way bring no call back. But whoever ended it may have had no right
 * to: it runs as long as others announce it, and that member isn't believed again.
 */
export function isFinished(callId: string, announcedBy: string): boolean {
  const end = endings.get(callId);
  if (!end) return false;
  return end.by === announcedBy || Math.abs(Date.now() - end.at) < RETURNS_AFTER_MS;
}
