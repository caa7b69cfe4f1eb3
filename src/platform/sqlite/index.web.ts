import wasm from "@journeyapps/wa-sqlite/dist/mc-wa-sqlite.wasm";
import { Asset } from "expo-asset";
import { afterOthers } from "../turns";
import { createEngine } from "./engine";
import { databasePath, MemoryFiles } from "./memoryFiles";
import { pagedFiles } from "./pagedFiles";
import type { OpenDatabase } from "./types";

const TURN_MS = 8;

let engine: Promise<OpenDatabase> | undefined;
let turnBeganAt = 0;

/** A phone's engine has a thread of its own. Here many operations in a row would hold up the page. */
async function makeRoom(): Promise<void> {
  if (performance.now() - turnBeganAt < TURN_MS) return;
  await new Promise<void>(afterOthers);
  turnBeganAt = performance.now();
}

async function startEngine(): Promise<OpenDatabase> {
  const response = await fetch(Asset.fromModule(wasm).uri);
  if (!response.ok) throw new Error(`the database engine is missing (${response.status})`);
  return createEngine({
    wasmBinary: await response.arrayBuffer(),
    createFileSystem: (module) => new MemoryFiles(module),
    prepare: (fileName) => pagedFiles.load(databasePath(fileName)),
    settle: () => pagedFiles.flush().then(makeRoom),
  });
}

export const openDatabase: OpenDatabase = async (fileName) => {
  engine ??= startEngine().catch((error) => {
    engine = undefined;
    throw error;
  });
  pagedFiles.load(databasePath(fileName)).catch(() => {}); // beside the engine's start, which needs it
  return (await engine)(fileName);
};
