import { File, FileMode } from "expo-file-system";
import {
  cacheDirectory,
  copyAsync,
  deleteAsync,
  documentDirectory,
  getInfoAsync,
  makeDirectoryAsync,
  moveAsync,
  readDirectoryAsync,
} from "expo-file-system/legacy";
import { storageService } from "../storage/storageService";
import { watched } from "./changes";
import type { FileInfo, FileOperations, Files } from "./types";

/** Of the package's `File`, whose types here are those of its empty web version. */
interface NativeFile {
  readonly size: number;
  bytes(): Promise<Uint8Array>;
  write(content: Uint8Array, options?: { append?: boolean }): void;
  open(mode: FileMode): {
    offset: number | null;
    readBytes(length: number): Uint8Array;
    close(): void;
  };
}

const fileAt = (uri: string) => new File(uri) as unknown as NativeFile;

async function info(uri: string): Promise<FileInfo> {
  const found = await getInfoAsync(uri);
  if (!found.exists) return { exists: false, isDirectory: false, size: 0 };
  return { exists: true, isDirectory: found.isDirectory, size: found.size };
}

/** Gives the address back, once the folder that it lies in exists. */
async function placeFor(uri: string): Promise<string> {
  await makeDirectoryAsync(uri.replace(/[^/]+\/?$/, ""), { intermediates: true });
  return uri;
}

/** Asks for a folder's information only when it must: that adds up all that is in it. */
async function list(uri: string): Promise<string[]> {
  try {
    return await readDirectoryAsync(uri);
  } catch (error) {
    if ((await getInfoAsync(uri)).exists) throw error;
    return [];
  }
}

function readPart(uri: string, offset: number, length?: number): Uint8Array {
  const file = fileAt(uri);
  const handle = file.open(FileMode.ReadOnly);
  try {
    const rest = Math.max(0, file.size - offset);
    handle.offset = offset;
    return handle.readBytes(Math.min(rest, length ?? rest));
  } finally {
    handle.close();
  }
}

/** Android keeps pictures by their address, so each content of a file needs one of its own. */
async function viewUri(uri: string): Promise<string> {
  if (!uri.startsWith("file://")) return uri;
  const found = await getInfoAsync(uri);
  return found.exists ? `${uri}?${found.modificationTime}` : uri;
}

export const files: Files = watched({
  documentDirectory: documentDirectory ?? "",
  cacheDirectory: cacheDirectory ?? "",
  ...storageService<FileOperations>("files", ["remove"], {
    info,
    readBytes: async (uri, offset = 0, length) =>
      offset === 0 && length === undefined ? fileAt(uri).bytes() : readPart(uri, offset, length),
    writeBytes: async (uri, bytes) => fileAt(await placeFor(uri)).write(bytes),
    appendBytes: async (uri, bytes) => fileAt(await placeFor(uri)).write(bytes, { append: true }),
    move: async (from, to) => moveAsync({ from, to: await placeFor(to) }),
    copy: async (from, to) => copyAsync({ from, to: await placeFor(to) }),
    remove: (uri) => deleteAsync(uri, { idempotent: true }),
    list,
    makeDirectory: (uri) => makeDirectoryAsync(uri, { intermediates: true }),
    viewUri,
  }),
});
