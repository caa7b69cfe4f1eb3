import { getItemAsync, setItemAsync } from "expo-secure-store";
import { withTimeLimit } from "../time/timeLimit";

/**
 * While Android's key store fails, it finds no keys. `expo-secure-store` then deletes the item that was
 * asked for, as if it were of an earlier installation; and what is written may get a new key in place
 * of the old one, with which nothing opens that was stored before. So an item is asked first that
 * nobody would miss. It has a key of its own.
 */
const PROBE = "orvel.probe";
const options = { keychainService: PROBE };

const LIMIT_MS = 4_000;
/** After an answer. */
const TRUST_MS = 500;

let trustedUntil = Number.NEGATIVE_INFINITY;
let asking: Promise<void> | null = null;

/** One that can't be opened has been found, and is still there. */
const isFound = (): Promise<boolean> =>
  getItemAsync(PROBE, options).then(
    (value) => value !== null,
    () => true,
  );

async function ask(): Promise<void> {
  if (!(await isFound())) {
    await setItemAsync(PROBE, "1", options); // the first one, or the last one is lost
    if (!(await isFound())) throw new Error("the key store fails");
  }
  noteAnswer(PROBE);
}

/** To be waited for before an item is read or written. Fails while the key store does. */
export async function needKeyStore(): Promise<void> {
  if (performance.now() < trustedUntil) return;
  asking ??= withTimeLimit(LIMIT_MS, "the key store hangs", ask).finally(() => {
    asking = null;
  });
  await asking;
}

/** What was read last. Nothing: either there is no such item, or the key store has begun to fail. */
export function noteAnswer(value: string | null): void {
  trustedUntil = value === null ? Number.NEGATIVE_INFINITY : performance.now() + TRUST_MS;
}
