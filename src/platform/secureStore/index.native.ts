import { requireNativeModule } from "expo";
import {
  AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
  deleteItemAsync,
  getItemAsync,
  setItemAsync,
} from "expo-secure-store";
import { storageService } from "../storage/storageService";
import type { SecureStore } from "./types";

const options = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY };

interface SecureStoreModule {
  setValueWithKeyAsync(value: null, name: string, options: object): Promise<void>;
}

const native = requireNativeModule<SecureStoreModule>("ExpoSecureStore");

/**
 * What a full disk doesn't take, the package keeps until the process ends, and doesn't fail. Emptying an
 * item writes what isn't on the disk yet, and fails if that can't be done. There is none of this name.
 */
async function setItem(name: string, value: string): Promise<void> {
  await setItemAsync(name, value, options);
  await native.setValueWithKeyAsync(null, "none", options);
}

export const secureStore: SecureStore = storageService("secureStore", ["deleteItem"], {
  getItem: (name) => getItemAsync(name, options),
  setItem,
  deleteItem: (name) => deleteItemAsync(name, options),
});
