import {
  AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
  deleteItemAsync,
  getItemAsync,
  setItemAsync,
} from "expo-secure-store";
import { guarded } from "../faults";
import type { SecureStore } from "./types";

const options = { keychainAccessible: AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY };

export const secureStore: SecureStore = {
  getItem: (name) => guarded("secureStore", "getItem", () => getItemAsync(name, options)),
  setItem: (name, value) =>
    guarded("secureStore", "setItem", () => setItemAsync(name, value, options)),
  deleteItem: (name) => guarded("secureStore", "deleteItem", () => deleteItemAsync(name, options)),
};
