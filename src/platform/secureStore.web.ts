/*
 * Keeps the items in the browser store's "secrets", each under its name as the key. What isn't a
 * string there, a missing item included, is read as null. Every call is a read or a write of its
 * own.
 */
import { guarded } from "./faults";
import type { SecureStore } from "./secureStore.types";
import { read, write } from "./storage/browserStore";

/** Beside the database files, so that neither can be stored without the other. */
export const secureStore: SecureStore = {
  getItem: (name) =>
    guarded("secureStore", "getItem", async () => {
      const value: unknown = await read("secrets", (store) => store.get(name));
      return typeof value === "string" ? value : null;
    }),
  setItem: (name, value) =>
    guarded("secureStore", "setItem", () =>
      write(["secrets"], (store) => void store("secrets").put(value, name)),
    ),
  deleteItem: (name) =>
    guarded("secureStore", "deleteItem", () =>
      write(["secrets"], (store) => void store("secrets").delete(name)),
    ),
};
