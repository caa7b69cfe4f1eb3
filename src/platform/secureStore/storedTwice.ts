import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { isProfileKey } from "@/utils/slots";
import { storageCall } from "../time/interruption";
import { later } from "../time/pause";
import { withTimeLimit } from "../time/timeLimit";
import type { SecureStore } from "./types";

/**
 * What would cost a profile, the lock or the way to the relay has a copy, for when the key store loses an
 * item. It is never older than the item: it is deleted before that is changed or deleted.
 */

const NEEDED: ReadonlySet<string> = new Set([
  ...["orvel.slotsList", "orvel.profiles.v1"],
  ...["orvel.pin.hash", "orvel.pin.salt.v2", "orvel.pin.len.v1"],
  ...["orvel.preferences.v1", "orvel.panic.v1"],
]);
/** Each profile may have one. */
const OWN_RELAY = /^orvel\.homeRelay(\.|$)/;

const hasCopy = (name: string): boolean =>
  isProfileKey(name) || NEEDED.has(name) || OWN_RELAY.test(name);

/** Earlier versions made no copies. A start has more urgent things to do. */
const COPY_DELAY_MS = 10_000;
/** Nobody waits longer for a call that hangs. */
const LIMIT_MS = 5_000;

const inItsTurn = <T>(name: string, work: () => Promise<T>): Promise<T> =>
  inTurn(locks.copyOf(name), () => withTimeLimit(LIMIT_MS, "the key store hangs", work));

export function storedTwice(items: SecureStore, copies: SecureStore): SecureStore {
  /** By item. A deletion doesn't wait for what is under way, which must not bring the item back. */
  const deletions = new Map<string, number>();
  const isChecked = new Set<string>();

  function writerOf(name: string) {
    const before = deletions.get(name);
    return async (store: SecureStore, value: string) => {
      await store.setItem(name, value);
      if (deletions.get(name) !== before) await store.deleteItem(name);
    };
  }

  const makeCopy = (name: string): Promise<void> =>
    inItsTurn(name, async () => {
      const write = writerOf(name);
      const value = await items.getItem(name);
      if (value !== null && (await copies.getItem(name)) !== value) await write(copies, value);
    });

  function copyLater(name: string): void {
    if (isChecked.has(name)) return;
    isChecked.add(name);
    later(COPY_DELAY_MS, () => void storageCall(() => makeCopy(name), false).catch(() => {}));
  }

  const getEither = (name: string): Promise<string | null> =>
    inItsTurn(name, async () => {
      const write = writerOf(name);
      const value = await items.getItem(name);
      if (value !== null) {
        copyLater(name);
        return value;
      }
      const copy = await copies.getItem(name);
      if (copy !== null) await write(items, copy).catch(() => {}); // the next reading tries again
      return copy;
    });

  const setBoth = (name: string, value: string): Promise<void> =>
    inItsTurn(name, async () => {
      const write = writerOf(name);
      isChecked.delete(name); // what fails here leaves no copy
      await copies.deleteItem(name);
      await write(items, value);
      await write(copies, value).catch(() => {});
    });

  async function deleteBoth(name: string): Promise<void> {
    deletions.set(name, (deletions.get(name) ?? 0) + 1);
    try {
      await copies.deleteItem(name);
    } finally {
      await items.deleteItem(name);
    }
  }

  return {
    getItem: (name) => (hasCopy(name) ? getEither(name) : items.getItem(name)),
    setItem: (name, value) => (hasCopy(name) ? setBoth(name, value) : items.setItem(name, value)),
    deleteItem: (name) => (hasCopy(name) ? deleteBoth(name) : items.deleteItem(name)),
  };
}
