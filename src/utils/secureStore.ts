import { secureStore } from "@/platform/secureStore";
import { withTimeLimit } from "./timeLimit";

const LIMIT_MS = 5_000;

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
