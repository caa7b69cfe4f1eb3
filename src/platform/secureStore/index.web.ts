/*
 * Keeps the secrets in an object store of the browser's database. Writers queue changes, and a
 * batch of them goes through one `write`; a reading waits for `changes.made()` first.
 */
import { isText } from "@/utils/json";
import { read, write } from "../storage/browserStore";
import { storageService } from "../storage/storageService";
import { together } from "../storage/together";
import type { SecureStore } from "./types";

const changes = together<(secrets: IDBObjectStore) => void>((all) =>
  write(["secrets"], (store) => {
    // Applied in list order: of two changes to one name the later one stands.
    for (const change of all) change(store("secrets"));
  }),
);

/** Beside the database files, so that neither can be stored without the other. */
export const secureStore: SecureStore = storageService("secureStore", ["deleteItem"], {
  async getItem(name) {
    await changes.made();
    const value: unknown = await read("secrets", (store) => store.get(name));
    return isText(value) ? value : null;
  },
  setItem: (name, value) => changes.add((secrets) => void secrets.put(value, name)),
  deleteItem: (name) => changes.add((secrets) => void secrets.delete(name)),
});
