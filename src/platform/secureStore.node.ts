/*
 * Keeps all items in one JSON file in the phone folder. The first use reads it into `items`, which
 * answers from then on. A change is made on a copy, which takes the place of `items` only once it
 * is on the disk, so a failed write leaves both as they were.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { guarded } from "./faults";
import type { SecureStore } from "./secureStore.types";
import { phoneFolder } from "./storage/phoneFolder.node";

let items: Map<string, string> | undefined;

const storeFile = () => join(phoneFolder(), "secure-store.json");

function load(): Map<string, string> {
  if (!items) {
    const text = existsSync(storeFile()) ? readFileSync(storeFile(), "utf8") : "{}";
    items = new Map(Object.entries(JSON.parse(text) as Record<string, string>));
  }
  return items;
}

/** By a rename: whoever is killed in the middle leaves the whole old file. */
function save(changed: Map<string, string>): void {
  // In the same folder, since a rename can't cross file systems.
  const unfinished = `${storeFile()}.new`;
  writeFileSync(unfinished, JSON.stringify(Object.fromEntries(changed)));
  renameSync(unfinished, storeFile());
  items = changed;
}

export const secureStore: SecureStore = {
  getItem: (name) => guarded("secureStore", "getItem", () => load().get(name) ?? null),
  setItem: (name, value) =>
    guarded("secureStore", "setItem", () => save(new Map(load()).set(name, value))),
  deleteItem: (name) =>
    guarded("secureStore", "deleteItem", () => {
      const changed = new Map(load());
      // A name that isn't there costs no write.
      if (changed.delete(name)) save(changed);
    }),
};
