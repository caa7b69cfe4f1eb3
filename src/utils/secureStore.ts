import { secureStore } from "@/platform/secureStore";
import { TimeLimitError, withTimeLimit } from "@/platform/time/timeLimit";
import { inLanes } from "./inLanes";

const LIMIT_MS = 5_000;

/** Deletions at once. */
const LANES = 10;

/** A call that runs into the limit may still take effect later. */
const limited = <T>(operation: string, call: () => Promise<T>): Promise<T> =>
  withTimeLimit(LIMIT_MS, `SecureStore.${operation} timed out`, call);

/** The secure store with a time limit on every call. */
export const ss = {
  get: (name: string): Promise<string | null> => limited("get", () => secureStore.getItem(name)),
  set: (name: string, value: string): Promise<void> =>
    limited("set", () => secureStore.setItem(name, value)),
  delete: (name: string): Promise<void> => limited("delete", () => secureStore.deleteItem(name)),
};

/** Deletes what it can, and fails at the end when something is left. A store that hangs is given up. */
export async function deleteItems(names: readonly string[]): Promise<void> {
  const failures: unknown[] = [];
  let isHanging = false;
  await inLanes(names, LANES, async (name) => {
    if (isHanging) return;
    try {
      await ss.delete(name);
    } catch (error) {
      failures.push(error);
      isHanging ||= error instanceof TimeLimitError;
    }
  });
  if (failures.length > 0) throw new AggregateError(failures, "items of the secure store are left");
}
