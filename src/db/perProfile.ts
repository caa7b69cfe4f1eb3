import { getActiveDbSlot } from "@/utils/slots";

const memories = new Set<(slot: string) => void>();

/**
 * For what is remembered until the app ends. Each profile has a value of its own, made at its first
 * use and forgotten when the profile is deleted; a call gives the active profile's. So call it
 * wherever the value is used: one that was kept over a wait may be another profile's by then. `end` is for
 * files that only the forgotten value knows.
 */
export function perProfile<T extends object>(create: () => T, end?: (value: T) => void): () => T {
  const values = new Map<string, T>();
  memories.add((slot) => {
    const value = values.get(slot);
    values.delete(slot);
    if (value) end?.(value);
  });
  return () => {
    const slot = getActiveDbSlot();
    const value = values.get(slot) ?? create();
    values.set(slot, value);
    return value;
  };
}

export function forgetProfile(slot: string): void {
  for (const forget of memories) forget(slot);
}
