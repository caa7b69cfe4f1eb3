/*
 * Chooses the folder once per process and remembers it: `PHONE_FOLDER` when that is set, otherwise
 * a new temporary one.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";

let folder: string | undefined;

/** Where everything that this phone keeps lies. */
export function phoneFolder(): string {
  if (folder) return folder;
  if (process.env.PHONE_FOLDER) {
    folder = resolve(process.env.PHONE_FOLDER);
    mkdirSync(folder, { recursive: true });
    return folder;
  }
  const temporary = mkdtempSync(join(tmpdir(), "corvane-phone-"));
  // Only the temporary folder is deleted; a named one outlives the process.
  process.once("exit", () => rmSync(temporary, { recursive: true, force: true }));
  folder = temporary;
  return folder;
}
