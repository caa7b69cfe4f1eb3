import { type BlobRef, blobFileName, parseBlobUri } from "@/crypto/media/blobUri";
import { files } from "@/platform/files";
import { endOfBringing } from "./bringing";

/**
 * Stored media references. The app's folders can move between installs, so a reference to a file
 * in them is stored relative to its folder ("doc:…", "cache:…") and made absolute when it is read.
 */

const OPAQUE = /^(https?|content|ph|asset):\/\/|^data:/;
/** What follows these in a file address of another install lies in the same folder of this one. */
const MARKERS = [
  { marker: "/Documents/", prefix: "doc:", folder: () => files.documentDirectory },
  { marker: "/Library/Caches/", prefix: "cache:", folder: () => files.cacheDirectory },
] as const;

/** The folder of encrypted media; its name ends with "/". */
export const mediaDirectory = (): string =>
  `${files.documentDirectory || files.cacheDirectory}media/`;

/** Begins the names of what own messages show until it has left. */
export const UNSENT_PREFIX = "unsent_";

const KEPT_SUFFIX = ".enc";

/** Where the encrypted file that a reference names is kept. */
export const keptFileOf = (blob: Pick<BlobRef, "id" | "host">): string =>
  mediaDirectory() + blobFileName(blob) + KEPT_SUFFIX;

const isKept = (uri: string): boolean =>
  uri.startsWith(mediaDirectory()) && uri.endsWith(KEPT_SUFFIX);

/** Begins the names of its decrypted copies, which lie in the cache. */
export const OPENED_PREFIX = "dec_";

const after = (text: string, marker: string): string =>
  text.slice(text.indexOf(marker) + marker.length);

export function toRelativeMediaPath(uri: string | null | undefined): string {
  if (!uri?.startsWith("file://")) return uri ?? "";
  for (const { prefix, folder } of MARKERS) {
    const root = folder();
    if (root && uri.startsWith(root)) return prefix + uri.slice(root.length);
  }
  const found = MARKERS.find(({ marker }) => uri.includes(marker));
  return found ? found.prefix + after(uri, found.marker) : uri;
}

export function toAbsoluteMediaUri(stored: string | null | undefined): string {
  if (!stored || OPAQUE.test(stored)) return stored ?? "";
  const relative = MARKERS.find(({ prefix }) => stored.startsWith(prefix));
  if (relative) return relative.folder() + stored.slice(relative.prefix.length);
  if (!stored.startsWith("file://")) return stored;
  const found = MARKERS.find(({ marker, folder }) => folder() && stored.includes(marker));
  return found ? found.folder() + after(stored, found.marker) : stored;
}

/** The blob id of a "blob:…" reference; null for everything else. */
const blobIdOf = (reference: string): string | null =>
  /^blob:([A-Za-z0-9_-]+)(?::|$)/.exec(reference)?.[1] ?? null;

function filesBehind(reference: string, cachedNames: readonly string[]): string[] {
  const blobId = blobIdOf(reference);
  const blob = blobId && (parseBlobUri(reference) ?? { id: blobId, host: null });
  const uri = blob ? keptFileOf(blob) : toAbsoluteMediaUri(reference);
  if (!uri.startsWith("file://")) return [];
  if (!isKept(uri)) return [uri];
  const start = `${OPENED_PREFIX}${uri.slice(mediaDirectory().length, -KEPT_SUFFIX.length)}.`;
  const opened = cachedNames.filter((name) => name.startsWith(start));
  return [uri, ...opened.map((name) => files.cacheDirectory + name)];
}

const namesInCache = (): Promise<string[]> => files.list(files.cacheDirectory);

/** The files that a reference stands for, wherever they lie. */
export const mediaFilesFor = async (reference: string): Promise<string[]> =>
  filesBehind(reference, await namesInCache().catch(() => []));

/** One name for the stored file that a reference stands for, however it is written. It is one too. */
export function mediaFileName(reference: string): string | null {
  const [file] = filesBehind(reference, []);
  return file ? toRelativeMediaPath(file) : null;
}

/** The path without its "." and ".." parts; null when it leads out of its folder. */
function resolvePath(path: string): string | null {
  const parts: string[] = [];
  for (const part of path.replace(/[\t\r\n]/g, "").split(/[/\\?#]/)) {
    if (part === "..") {
      if (parts.pop() === undefined) return null;
    } else if (part && part !== ".") parts.push(part);
  }
  return parts.join("/");
}

/** ASCII only: no other escape can stand for a dot, a slash or a percent sign. */
const unescapePath = (path: string): string =>
  path.replace(/%([0-7][0-9a-f])/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));

/** True when the address stays below `folder` of `root`, however often percent signs are read. */
function liesIn(uri: string, root: string, folder: string): boolean {
  if (!root || !uri.startsWith(root)) return false;
  let path = uri.slice(root.length);
  for (;;) {
    const resolved = resolvePath(path);
    if (!resolved?.startsWith(folder) || resolved === "") return false;
    const plainer = unescapePath(path);
    if (plainer === path) return true;
    path = plainer;
  }
}

/** References come from peers too: only our own media may ever be deleted for them. */
const isOwnMedia = (uri: string): boolean =>
  liesIn(uri, files.documentDirectory, "media/") || liesIn(uri, files.cacheDirectory, "");

/** False when something may be left: then, and when it has failed, it is to be tried again. */
async function deleteFilesFor(reference: string, cachedNames: readonly string[]): Promise<boolean> {
  const uris = filesBehind(reference, cachedNames).filter(isOwnMedia);
  const arrival = uris[0] ? endOfBringing(uris[0]) : null;
  if (arrival) {
    void arrival.then(() => deleteMediaFilesFor([reference]));
    return false;
  }
  await Promise.all(uris.map((uri) => files.remove(uri)));
  return true;
}

/**
 * Deletes the media files behind the references, and what is still on its way here when it has come.
 * Answers the references of which something may be left. Never fails.
 */
export async function deleteMediaFilesFor(references: readonly string[]): Promise<string[]> {
  const cachedNames = await namesInCache().catch(() => null);
  const isDone = await Promise.all(
    references.map(async (reference) => {
      const isDeleted = await deleteFilesFor(reference, cachedNames ?? []).catch(() => false);
      return isDeleted && cachedNames !== null;
    }),
  );
  return references.filter((_, i) => !isDone[i]);
}
