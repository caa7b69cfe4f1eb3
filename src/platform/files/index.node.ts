import {
  appendFile,
  copyFile,
  mkdir,
  open,
  readdir,
  rename,
  rm,
  stat,
  statfs,
  writeFile,
} from "node:fs/promises";
import { dirname } from "node:path";
import { pathOf } from "../storage/filePath";
import { phoneFolder } from "../storage/phoneFolder.node";
import { storageService } from "../storage/storageService";
import type { FileInfo, FileOperations, Files } from "./types";

const isMissing = (error: unknown): boolean =>
  ["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "");

/** The path, once the folder that it lies in exists. */
async function placeFor(uri: string): Promise<string> {
  const path = pathOf(uri);
  await mkdir(dirname(path), { recursive: true });
  return path;
}

async function info(path: string): Promise<FileInfo> {
  try {
    const found = await stat(path);
    return { exists: true, isDirectory: found.isDirectory(), size: found.size };
  } catch (error) {
    if (isMissing(error)) return { exists: false, isDirectory: false, size: 0 };
    throw error;
  }
}

async function readBytes(path: string, offset: number, length?: number): Promise<Uint8Array> {
  const file = await open(path);
  try {
    const rest = Math.max(0, (await file.stat()).size - offset);
    const bytes = new Uint8Array(Math.min(rest, length ?? rest));
    const { bytesRead } = await file.read(bytes, 0, bytes.length, offset);
    return bytes.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

async function list(path: string): Promise<string[]> {
  try {
    return await readdir(path);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

export const files: Files = {
  get documentDirectory() {
    return `file://${phoneFolder()}/documents/`;
  },
  get cacheDirectory() {
    return `file://${phoneFolder()}/cache/`;
  },
  ...storageService<FileOperations>("files", ["remove"], {
    info: (uri) => info(pathOf(uri)),
    readBytes: (uri, offset = 0, length) => readBytes(pathOf(uri), offset, length),
    writeBytes: async (uri, bytes) => writeFile(await placeFor(uri), bytes),
    appendBytes: async (uri, bytes) => appendFile(await placeFor(uri), bytes),
    move: async (from, to) => rename(pathOf(from), await placeFor(to)),
    copy: async (from, to) => copyFile(pathOf(from), await placeFor(to)),
    remove: (uri) => rm(pathOf(uri), { recursive: true, force: true }),
    list: (uri) => list(pathOf(uri)),
    async makeDirectory(uri) {
      await mkdir(pathOf(uri), { recursive: true });
    },
    async freeBytes() {
      const { bavail, bsize } = await statfs(phoneFolder());
      return bavail * bsize;
    },
    viewUri: async (uri) => uri,
  }),
};
