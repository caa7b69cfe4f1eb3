/*
 * Opens databases in Node with the WebAssembly engine, on files in a folder of the disk.
 */
import { mkdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { phoneFolder } from "../storage/phoneFolder.node";
import { DiskFiles } from "./diskFiles.node";
import { createEngine } from "./engine";
import type { OpenDatabase } from "./types";

let engine: Promise<OpenDatabase> | undefined;

function startEngine(): Promise<OpenDatabase> {
  const folder = join(phoneFolder(), "documents", "SQLite");
  // Looks packages up from the working directory, so the process has to run where the engine's
  // package can be found.
  const packages = createRequire(join(process.cwd(), "package.json"));
  return createEngine({
    wasmBinary: readFileSync(packages.resolve("@journeyapps/wa-sqlite/dist/mc-wa-sqlite.wasm")),
    createFileSystem: (module) => new DiskFiles(module, folder),
    prepare: async () => void mkdirSync(folder, { recursive: true }),
  });
}

export const openDatabase: OpenDatabase = async (fileName) => {
  // Set before anything is awaited, so openings at the same time share one engine and its locks.
  engine ??= startEngine();
  return (await engine)(fileName);
};
