import { requireNativeModule } from "expo";
import {
  AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
  deleteItemAsync,
  getItemAsync,
  setItemAsync,
} from "expo-secure-store";
import { storageService } from "../storage/storageService";
import { needKeyStore, noteAnswer } from "./answering";
import { storedTwice } from "./storedTwice";
import type { SecureStore } from "./types";

const options = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY };

interface SecureStoreModule {
  setValueWithKeyAsync(value: null, name: string, options: object): Promise<void>;
}

const native = requireNativeModule<SecureStoreModule>("ExpoSecureStore");

/** All that are encrypted with one key of Android's. */
const itemsOf = (keyOptions: typeof options & { keychainService?: string }): SecureStore => ({
  async getItem(name) {
    await needKeyStore();
    const value = await getItemAsync(name, keyOptions);
    noteAnswer(value);
    return value;
  },
  /**
   * What a full disk doesn't take, the package keeps until the process ends, and doesn't fail. Emptying an
   * item writes what isn't on the disk yet, and fails if that can't be done. There is none of this name.
   */
  async setItem(name, value) {
    await needKeyStore();
    await setItemAsync(name, value, keyOptions);
    await native.setValueWithKeyAsync(null, "none", keyOptions);
  },
  deleteItem: (name) => deleteItemAsync(name, keyOptions),
});

const copies = itemsOf({ ...options, keychainService: "orvel.copies" });

/** They need names of their own: the package looks for items of its earlier versions under any key. */
const copyOf = (name: string): string => `${name}.copy`;

export const secureStore: SecureStore = storageService(
  "secureStore",
  ["deleteItem"],
  storedTwice(itemsOf(options), {
    getItem: (name) => copies.getItem(copyOf(name)),
    setItem: (name, value) => copies.setItem(copyOf(name), value),
    deleteItem: (name) => copies.deleteItem(copyOf(name)),
  }),
);
