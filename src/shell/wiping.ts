import { create } from "zustand";

const useWipes = create<{ running: number }>()(() => ({ running: 0 }));

export const useWiping = (): boolean => useWipes((s) => s.running > 0);

const count = (change: number): void =>
  useWipes.setState(({ running }) => ({ running: running + change }));

/** Shows the wiping screen, and nothing else, as long as the work takes. */
export async function underWipingScreen<T>(work: () => Promise<T>): Promise<T> {
  count(1);
  try {
    return await work();
  } finally {
    count(-1);
  }
}
