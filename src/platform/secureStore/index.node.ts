/*
 * Keeps the secrets in one JSON file in the phone's folder, with a map in memory that is filled
 * from it on first use. Writers queue a change with `changes`, whose batches are applied to a copy
 * of the map and written out whole. A reader waits for `changes.made()` before it looks into the
 * map.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { phoneFolder } from "../storage/phoneFolder.node";
import { storageService } from "../storage/storageService";
import { together } from "../storage/together";
import type { SecureStore } from "./types";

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
  const unfinished = `${storeFile()}.new`;
  writeFileSync(unfinished, JSON.stringify(Object.fromEntries(changed)));
  renameSync(unfinished, storeFile());
  // Comes after the rename, so that a failed write leaves the memory as the old file has it.
  items = changed;
}

const changes = together<(items: Map<string, string>) => void>((all) => {
  const changed = new Map(load());
  for (const change of all) change(changed);
  save(changed);
});

export const secureStore: SecureStore = storageService("secureStore", ["deleteItem"], {
  async getItem(name) {
    await changes.made();
    return load().get(name) ?? null;
  },
  setItem: (name, value) => changes.add((items) => void items.set(name, value)),
  deleteItem: (name) => changes.add((items) => void items.delete(name)),
});
