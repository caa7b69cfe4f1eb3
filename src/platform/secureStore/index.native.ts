import {
  AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
  deleteItemAsync,
  getItemAsync,
  setItemAsync,
} from "expo-secure-store";
import { storageService } from "../storage/storageService";
import type { SecureStore } from "./types";

const options = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY };

export const secureStore: SecureStore = storageService("secureStore", ["deleteItem"], {
  getItem: (name) => getItemAsync(name, options),
  setItem: (name, value) => setItemAsync(name, value, options),
  deleteItem: (name) => deleteItemAsync(name, options),
});
