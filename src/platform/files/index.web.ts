import { pagedFiles } from "../sqlite/pagedFiles";
import { everythingBelow, read, resultOf, write } from "../storage/browserStore";
import { pathOf } from "../storage/filePath";
import { storageService } from "../storage/storageService";
import { watched } from "./changes";
import type { FileInfo, FileOperations, Files } from "./types";

/**
 * Files are Blobs named by their path; a folder exists while something is below it, be it only the
 * mark that `makeDirectory` leaves. The databases' files are the engine's own.
 */
const DATABASES = "/documents/SQLite/";
const ROOTS = ["/documents", "/cache"];
const isDatabase = (path: string) => path.startsWith(DATABASES);
const blobOf = (bytes: Uint8Array) => new Blob([bytes as Uint8Array<ArrayBuffer>]);

async function blobAt(path: string): Promise<Blob | undefined> {
  const found: unknown = await read("files", (store) => store.get(path));
  return found instanceof Blob ? found : undefined;
}

async function pathsBelow(folder: string): Promise<string[]> {
  await pagedFiles.ready();
  const keys = await read("files", (store) => store.getAllKeys(everythingBelow(`${folder}/`)));
  const databases = pagedFiles.paths().filter((path) => path.startsWith(`${folder}/`));
  return [...keys.map(String), ...databases];
}

async function info(path: string): Promise<FileInfo> {
  await pagedFiles.ready();
  const size = isDatabase(path) ? pagedFiles.get(path)?.size : (await blobAt(path))?.size;
  if (size !== undefined) return { exists: true, isDirectory: false, size };
  const isDirectory = ROOTS.includes(path) || (await pathsBelow(path)).length > 0;
  return { exists: isDirectory, isDirectory, size: 0 };
}

async function readBytes(path: string, offset: number, length?: number): Promise<Uint8Array> {
  if (isDatabase(path)) return pagedFiles.read(path, offset, length);
  const blob = await blobAt(path);
  if (!blob) throw new Error(`no such file: ${path}`);
  const part = blob.slice(offset, length === undefined ? undefined : offset + length);
  return new Uint8Array(await part.arrayBuffer());
}

async function writeBytes(path: string, bytes: Uint8Array): Promise<void> {
  if (!isDatabase(path)) {
    await write(["files"], (store) => void store("files").put(blobOf(bytes), path));
    return forgetViews(path); // not before: a view of the old content may be made meanwhile
  }
  await pagedFiles.ready();
  pagedFiles.remove(path);
  pagedFiles.write(pagedFiles.create(path), bytes, 0);
  await pagedFiles.flush();
}

async function appendBytes(path: string, bytes: Uint8Array): Promise<void> {
  await write(["files"], async (store) => {
    const before: unknown = await resultOf(store("files").get(path));
    const parts = before instanceof Blob ? [before, blobOf(bytes)] : [blobOf(bytes)];
    store("files").put(new Blob(parts), path);
  });
  forgetViews(path);
}

async function move(from: string, to: string): Promise<void> {
  if (isDatabase(from) && isDatabase(to)) {
    await pagedFiles.ready();
    pagedFiles.rename(from, to);
    return pagedFiles.flush();
  }
  await copy(from, to);
  await remove(from);
}

/** A file, or a folder with all that is in it. */
async function copy(from: string, to: string): Promise<void> {
  const below = await pathsBelow(from);
  if (below.length === 0) return writeBytes(to, await readBytes(from, 0));
  for (const path of below) {
    const target = to + path.slice(from.length);
    if (path.endsWith("/")) await makeDirectory(target.slice(0, -1));
    else await writeBytes(target, await readBytes(path, 0));
  }
}

async function remove(path: string): Promise<void> {
  await pagedFiles.ready();
  for (const database of pagedFiles.paths()) {
    if (database === path || database.startsWith(`${path}/`)) pagedFiles.remove(database);
  }
  await pagedFiles.flush();
  await write(["files"], (store) => {
    store("files").delete(path);
    store("files").delete(everythingBelow(`${path}/`));
  });
  forgetViews(path);
}

async function list(folder: string): Promise<string[]> {
  const below = await pathsBelow(folder);
  const names = below.map((path) => path.slice(folder.length + 1).split("/")[0] ?? "");
  return [...new Set(names)].filter((name) => name !== "");
}

const makeDirectory = (path: string): Promise<void> =>
  write(["files"], (store) => void store("files").put(null, `${path}/`));

async function freeBytes(): Promise<number> {
  const { quota = Number.POSITIVE_INFINITY, usage = 0 } = await navigator.storage.estimate();
  return quota - usage;
}

const views = new Map<string, string>();

function forgetViews(changed: string): void {
  for (const [path, address] of views) {
    if (path !== changed && !path.startsWith(`${changed}/`)) continue;
    URL.revokeObjectURL(address);
    views.delete(path);
  }
}

async function viewUri(uri: string): Promise<string> {
  if (!uri.startsWith("file://")) return uri;
  const path = pathOf(uri);
  const blob = await blobAt(path);
  if (!blob) throw new Error(`no such file: ${path}`);
  const address = views.get(path) ?? URL.createObjectURL(blob);
  views.set(path, address);
  return address;
}

export const files: Files = watched({
  documentDirectory: "file:///documents/",
  cacheDirectory: "file:///cache/",
  ...storageService<FileOperations>("files", ["remove"], {
    info: (uri) => info(pathOf(uri)),
    readBytes: (uri, offset = 0, length) => readBytes(pathOf(uri), offset, length),
    writeBytes: (uri, bytes) => writeBytes(pathOf(uri), bytes),
    appendBytes: (uri, bytes) => appendBytes(pathOf(uri), bytes),
    move: (from, to) => move(pathOf(from), pathOf(to)),
    copy: (from, to) => copy(pathOf(from), pathOf(to)),
    remove: (uri) => remove(pathOf(uri)),
    list: (uri) => list(pathOf(uri)),
    makeDirectory: (uri) => makeDirectory(pathOf(uri)),
    freeBytes,
    viewUri,
  }),
});
