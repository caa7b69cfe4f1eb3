import { getActiveDbSlot } from "@/utils/slots";

const memories = new Set<Map<string, unknown>>();

/**
 * For what is remembered until the app ends. Each profile has a value of its own, made at its first
 * use and forgotten when the profile is deleted; a call gives the active profile's. So call it
 * wherever the value is used: one that was kept over a wait may be another profile's by then.
 */
export function perProfile<T extends object>(create: () => T): () => T {
  const values = new Map<string, T>();
  memories.add(values);
  return () => {
    const slot = getActiveDbSlot();
    const value = values.get(slot) ?? create();
    values.set(slot, value);
    return value;
  };
}

export function forgetProfile(slot: string): void {
  for (const values of memories) values.delete(slot);
}
