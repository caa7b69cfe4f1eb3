import wasm from "@journeyapps/wa-sqlite/dist/mc-wa-sqlite.wasm";
import { Asset } from "expo-asset";
import { createEngine } from "./engine";
import { databasePath, MemoryFiles } from "./memoryFiles";
import { pagedFiles } from "./pagedFiles";
import type { OpenDatabase } from "./types";

let engine: Promise<OpenDatabase> | undefined;

async function startEngine(): Promise<OpenDatabase> {
  const response = await fetch(Asset.fromModule(wasm).uri);
  if (!response.ok) throw new Error(`the database engine is missing (${response.status})`);
  return createEngine({
    wasmBinary: await response.arrayBuffer(),
    createFileSystem: (module) => new MemoryFiles(module),
    prepare: (fileName) => pagedFiles.load(databasePath(fileName)),
    settle: () => pagedFiles.flush(),
  });
}

export const openDatabase: OpenDatabase = async (fileName) => {
  engine ??= startEngine().catch((error) => {
    engine = undefined;
    throw error;
  });
  return (await engine)(fileName);
};
