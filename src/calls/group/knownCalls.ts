/** The latest calls of which one thing need not be said again. */
const MAX_REMEMBERED = 256;

function remember(): { has(callId: string): boolean; add(callId: string): void } {
  const calls = new Set<string>();
  return {
    has: (callId) => calls.has(callId),
    add: (callId) => {
      calls.add(callId);
      const [oldest] = calls;
      if (calls.size > MAX_REMEMBERED && oldest) calls.delete(oldest);
    },
  };
}

/** The user knows of them: no notification follows. */
export const notifiedCalls = remember();
/** Heartbeats that were still under way bring them back no more. */
export const finishedCalls = remember();
