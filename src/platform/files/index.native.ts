import { File, FileMode } from "expo-file-system";
import {
  cacheDirectory,
  copyAsync,
  deleteAsync,
  documentDirectory,
  getFreeDiskStorageAsync,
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
  /** Null for a file that is missing. */
  readonly size: number | null;
  bytes(): Promise<Uint8Array>;
  copy(to: NativeFile): Promise<void>;
  writeSync(content: Uint8Array, options?: { append?: boolean }): void;
  open(mode: FileMode): {
    offset: number | null;
    readBytesSync(length: number): Uint8Array;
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
    const rest = Math.max(0, (file.size ?? 0) - offset);
    handle.offset = offset;
    return handle.readBytesSync(Math.min(rest, length ?? rest));
  } finally {
    handle.close();
  }
}

/** On a full disk the package writes what has room and doesn't fail, so the size tells. */
async function write(uri: string, bytes: Uint8Array, append: boolean): Promise<void> {
  const file = fileAt(await placeFor(uri));
  const sizeBefore = append ? (file.size ?? 0) : 0;
  file.writeSync(bytes, { append });
  if (file.size === sizeBefore + bytes.length) return;
  await deleteAsync(uri, { idempotent: true });
  throw new Error("No space left on device");
}

/** Gets its name when it is whole: a copy that fails leaves behind what it has written. */
async function copy(from: string, to: string): Promise<void> {
  const part = `${await placeFor(to)}.copy.part`;
  try {
    // What another app gives may come from a cloud: the one thread of the others would wait for it.
    if (from.startsWith("content:")) await fileAt(from).copy(fileAt(part));
    else await copyAsync({ from, to: part });
    await moveAsync({ from: part, to });
  } catch (error) {
    await deleteAsync(part, { idempotent: true });
    throw error;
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
    writeBytes: (uri, bytes) => write(uri, bytes, false),
    appendBytes: (uri, bytes) => write(uri, bytes, true),
    move: async (from, to) => moveAsync({ from, to: await placeFor(to) }),
    copy,
    remove: (uri) => deleteAsync(uri, { idempotent: true }),
    list,
    makeDirectory: (uri) => makeDirectoryAsync(uri, { intermediates: true }),
    freeBytes: () => getFreeDiskStorageAsync(),
    viewUri,
  }),
});
