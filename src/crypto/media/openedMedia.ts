import { files } from "@/platform/files";
import { whileBringing } from "@/utils/bringing";
import { fromB64, toHex, utf8 } from "@/utils/encoding";
import { keptFileOf, mediaDirectory, OPENED_PREFIX } from "@/utils/mediaPaths";
import { sharedWork } from "@/utils/sharedWork";
import { sha256 } from "../primitives";
import { type BlobRef, blobFileName, parseBlobUri } from "./blobUri";
import { type BlobState, isPartOfDownload, persistEncryptedBlob } from "./keptBlobs";
import { isInUse, withScratchFile } from "./scratchFiles";
import { openFile } from "./sealedFiles";
import { UPLOAD_PREFIX } from "./upload";

/** Decrypted copies of media: made when something is shown or played, and gone soon after. */

const EXTENSION = /^[a-z0-9]{1,8}$/i;

export interface MediaResolution {
  /** A local file. */
  path: string | null;
  state: BlobState;
}

const UNAVAILABLE: MediaResolution = { path: null, state: "unavailable" };

let purges = 0;
let lastPurge: Promise<unknown> = Promise.resolve();

/** Never fails. `uri` is a blob reference or a local file. */
export async function resolveMediaDetailed(
  uri: string | null | undefined,
  extension = "jpg",
): Promise<MediaResolution> {
  if (!uri) return UNAVAILABLE;
  try {
    if (uri.startsWith("blob:")) return await resolveBlob(uri, extension);
    return (await files.info(uri)).exists ? { path: uri, state: "ok" } : UNAVAILABLE;
  } catch {
    return UNAVAILABLE;
  }
}

async function resolveBlob(uri: string, extension: string): Promise<MediaResolution> {
  const blob = parseBlobUri(uri);
  if (!blob || !EXTENSION.test(extension)) return UNAVAILABLE;
  // With the key: a relay can give the same id to the files of two people.
  const name = `${blobFileName(blob)}.${toHex(sha256(utf8(blob.keyB64)).subarray(0, 8))}`;
  const path = `${files.cacheDirectory}${OPENED_PREFIX}${name}.${extension}`;
  return whileBringing(keptFileOf(blob), () => openedCopy(uri, blob, path));
}

async function openedCopy(uri: string, blob: BlobRef, path: string): Promise<MediaResolution> {
  await lastPurge; // or the copy that is found could be gone a moment later
  if ((await files.info(path)).exists) return { path, state: "ok" };
  const state = await persistEncryptedBlob(uri);
  if (state !== "ok") return { path: null, state };
  if (await openOnce(blob, path)) return { path, state };
  const isFetched = (await persistEncryptedBlob(uri, true)) === "ok";
  return isFetched && (await openOnce(blob, path)) ? { path, state } : UNAVAILABLE;
}

const shareCopy = sharedWork<boolean>();

const openOnce = (blob: BlobRef, path: string): Promise<boolean> =>
  shareCopy(`${path} ${blob.keyB64}`, () => open(blob, path));

function open(blob: BlobRef, path: string): Promise<boolean> {
  const purgesBefore = purges;
  return withScratchFile(
    (unique) => `${path}.${unique}`,
    async (copy) => {
      const fileKey = { key: fromB64(blob.keyB64), nonce: fromB64(blob.nonceB64) };
      const isOpened = await openFile(keptFileOf(blob), copy, fileKey);
      if (!isOpened || purges !== purgesBefore) return false;
      await files.move(copy, path);
      return true;
    },
  );
}

export const resolveMedia = async (
  uri: string | null | undefined,
  extension?: string,
): Promise<string | null> => (await resolveMediaDetailed(uri, extension)).path;

/** Fails with "attachment_expired" or "attachment_unavailable". */
export async function downloadAndDecryptMedia(uri: string, extension?: string): Promise<string> {
  if (!uri.startsWith("blob:")) return uri;
  const { path, state } = await resolveMediaDetailed(uri, extension);
  if (path) return path;
  throw new Error(state === "expired" ? "attachment_expired" : "attachment_unavailable");
}

/**
 * Deletes the decrypted copies, and what broken transfers have left. What is on its way to a relay
 * is encrypted, and stays.
 */
export async function purgeCachedDecryptedMedia(): Promise<void> {
  purges += 1;
  lastPurge = Promise.all([
    removeFrom(
      files.cacheDirectory,
      (name) => name.startsWith(OPENED_PREFIX) || name.startsWith(UPLOAD_PREFIX),
    ),
    removeFrom(mediaDirectory(), isPartOfDownload),
  ]);
  await lastPurge;
}

async function removeFrom(folder: string, isLeft: (name: string) => boolean): Promise<void> {
  const names = await files.list(folder).catch(() => []);
  const left = names.filter(
    (name) => isLeft(name) && (name.startsWith(OPENED_PREFIX) || !isInUse(folder + name)),
  );
  await Promise.allSettled(left.map((name) => files.remove(folder + name)));
}
