import { afterOthers } from "../turns";

/**
 * A wipe ends all work that was begun before it, as the end of the process would. What waits for the
 * network or a pause fails at once; what the storage has begun is let finish; and whatever is tried
 * next fails too, until nothing of it is left. Only timers and events that begin new work are for
 * their owners to end.
 */

export class InterruptedError extends Error {
  override name = "InterruptedError";
  constructor() {
    super("everything is being deleted");
  }
}

/** A call of the storage that takes longer is given up. */
const STORAGE_LIMIT_MS = 1_000;

interface Wait {
  isOfStorage: boolean;
  call: Promise<unknown>;
  interrupt(): void;
}

const waits = new Set<Wait>();
let isInterrupting = false;

const waitFor = <T>(work: () => T | Promise<T>, isOfStorage: boolean): Promise<T> =>
  new Promise((resolve, reject) => {
    const call = (async () => work())();
    const end = () => waits.delete(wait);
    const interrupt = () => {
      end();
      reject(new InterruptedError());
    };
    const wait = { isOfStorage, call, interrupt };
    waits.add(wait);
    call.then(resolve, reject).finally(end);
  });

/** Goes around every wait for the network, a worker or a pause. */
export async function interruptible<T>(work: () => T | Promise<T>): Promise<T> {
  if (isInterrupting) throw new InterruptedError();
  return waitFor(work, false);
}

/** Goes around every call of the storage. One that only gives something back always runs. */
export async function storageCall<T>(work: () => T | Promise<T>, givesBack: boolean): Promise<T> {
  if (isInterrupting && !givesBack) throw new InterruptedError();
  return waitFor(work, true);
}

/**
 * Ends when no work of before is left, and nothing that it was writing can still land, but for the
 * calls that it gives back: the storage took too long for them.
 */
export async function interruptAll(): Promise<readonly Promise<unknown>[]> {
  const interrupt = (isOfStorage: boolean) => {
    for (const wait of [...waits]) if (wait.isOfStorage === isOfStorage) wait.interrupt();
  };
  const storageCalls = () => [...waits].filter((wait) => wait.isOfStorage).map(({ call }) => call);
  const endsAt = performance.now() + STORAGE_LIMIT_MS;
  const mustWait = () => storageCalls().length > 0 && performance.now() < endsAt;
  const turn = () => new Promise<void>(afterOthers); // a timer might not run before the app returns

  isInterrupting = true;
  interrupt(false);
  do {
    while (mustWait()) await turn();
    await turn(); // whoever waited for them goes on first
  } while (mustWait());
  const givenUp = storageCalls();
  interrupt(true);
  isInterrupting = false;
  return givenUp;
}
