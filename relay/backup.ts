/** Gives what makes them as they are now, as after a crash or from a backup. */
export function remember(maps: readonly Map<unknown, unknown>[]): () => void {
  const kept = structuredClone(maps);
  return () => {
    for (const [i, entries] of structuredClone(kept).entries()) {
      maps[i]?.clear();
      for (const [key, value] of entries) maps[i]?.set(key, value);
    }
  };
}
