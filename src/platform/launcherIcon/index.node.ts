/*
 * Keeps the chosen icon's name as the whole text of a file in the phone's folder; a missing or
 * empty file means none.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { phoneFolder } from "../storage/phoneFolder.node";
import type { LauncherIcon } from "./types";

const file = () => join(phoneFolder(), "launcherIcon");

export const launcherIcon: LauncherIcon = {
  isSupported: () => true,
  current: () => (existsSync(file()) && readFileSync(file(), "utf8")) || null,
  set: async (name) => writeFileSync(file(), name ?? ""),
};
