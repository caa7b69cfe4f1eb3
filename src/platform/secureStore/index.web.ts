import { isText } from "@/utils/json";
import { guarded } from "../faults";
import { read, write } from "../storage/browserStore";
import { together } from "../storage/together";
import type { SecureStore } from "./types";

const changes = together<(secrets: IDBObjectStore) => void>((all) =>
  write(["secrets"], (store) => {
    for (const change of all) change(store("secrets"));
  }),
);

/** Beside the database files, so that neither can be stored without the other. */
export const secureStore: SecureStore = {
  getItem: (name) =>
    guarded("secureStore", "getItem", async () => {
      await changes.made();
      const value: unknown = await read("secrets", (store) => store.get(name));
      return isText(value) ? value : null;
    }),
  setItem: (name, value) =>
    guarded("secureStore", "setItem", () =>
      changes.add((secrets) => void secrets.put(value, name)),
    ),
  deleteItem: (name) =>
    guarded("secureStore", "deleteItem", () => changes.add((secrets) => void secrets.delete(name))),
};
