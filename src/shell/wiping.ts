import { create } from "zustand";
import { wipeEverything } from "@/store/lock/wiping";

const useWipes = create<{ running: number }>()(() => ({ running: 0 }));

export const useWiping = (): boolean => useWipes((s) => s.running > 0);

const count = (change: number): void =>
  useWipes.setState(({ running }) => ({ running: running + change }));

const PANIC_DELAY_MS = 600;

/** For a gesture on the lock screen. A failure isn't told: somebody else may hold the phone. */
export const panic = (): void =>
  void wipeEverything(PANIC_DELAY_MS, () => count(1)).finally(() => count(-1));

/** Shows the wiping screen, and nothing else, as long as the work takes. */
export async function underWipingScreen<T>(work: () => Promise<T>): Promise<T> {
  count(1);
  try {
    return await work();
  } finally {
    count(-1);
  }
}
