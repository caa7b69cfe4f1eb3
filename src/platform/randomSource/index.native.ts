/*
 * Backs a missing global `crypto.getRandomValues` with OrvelSodium, and throws when that fails.
 */
import { OrvelSodium } from "../sodium";
import { ORVEL_OK } from "../sodium/types";
import { installRandomValues } from "./install";

installRandomValues(globalThis, (bytes) => {
  if (OrvelSodium.randombytes(bytes) !== ORVEL_OK) throw new Error("no secure random source");
});
