/**
 * Makes all changes that are asked for at one moment in one go, for where each writing costs the
 * same whatever it holds. They end together, well or not.
 */
export function together<Change>(write: (changes: readonly Change[]) => void | Promise<void>) {
  let gathered: Change[] = [];
  let last: Promise<void> = Promise.resolve();
  return {
    add(change: Change): Promise<void> {
      if (gathered.length === 0) {
        last = Promise.resolve().then(() => {
          const changes = gathered;
          gathered = [];
          return write(changes);
        });
      }
      gathered.push(change);
      return last;
    },
    /** To be awaited before reading: what was asked for before counts. */
    made: (): Promise<void> => last.catch(() => {}),
  };
}
