/// <reference types="vite/client" />
import { readFileSync } from "node:fs";

/** Listed so that a test of all of them runs after a change of any. */
const MODULES = import.meta.glob(["../src/**/*.{ts,tsx}", "!**/*.test.*"]);

/** The app's own modules, for what must hold in all of them. */
export const sourceFiles = (): { path: string; code: string }[] =>
  Object.keys(MODULES)
    .map((path) => path.replace("../", ""))
    .map((path) => ({ path, code: readFileSync(path, "utf8") }));
