import { appState } from "@/platform/appState";
import { files } from "@/platform/files";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { endOfComing, whileBringing } from "@/utils/bringing";
import { fromB64, toHex, utf8 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { keptFileOf, mediaDirectory, OPENED_PREFIX } from "@/utils/mediaPaths";
import { sharedWork } from "@/utils/sharedWork";
import { sha256 } from "../primitives";
import { type BlobRef, blobFileName, parseBlobUri } from "./blobUri";
import { type BlobState, isPartOfDownload, keptBytesOf, persistEncryptedBlob } from "./keptBlobs";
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
/** The user was away for long, and no other purge follows before the next absence. */
let isPurgedForAbsence = false;
let lastPurge: Promise<unknown> = Promise.resolve();

const isAway = (): boolean => appState.current() !== "active";

/**
 * Never fails. `uri` is a blob reference or a local file. For the screen: what comes while the user is
 * away stays encrypted until it is asked for again.
 */
export const resolveMediaDetailed = (
  uri: string | null | undefined,
  extension?: string,
): Promise<MediaResolution> => resolveFor("screen", uri, extension);

/** Others may come first. Whoever doesn't want to wait longer can ask for it. */
const COMING_LIMIT_MS = 30_000;

/** The same without asking any relay for it, but for what is on its way already. */
export async function resolveKeptMedia(uri: string, extension: string): Promise<MediaResolution> {
  await withTimeLimit(COMING_LIMIT_MS, "", () => endOfComing(uri)).catch(() => {});
  return resolveFor("looking", uri, extension);
}

/** The same for what is to be sent, also while the user is away. */
export const resolveMedia = async (
  uri: string | null | undefined,
  extension?: string,
): Promise<string | null> => (await resolveFor("sending", uri, extension)).path;

type Purpose = "screen" | "looking" | "sending";

async function resolveFor(
  purpose: Purpose,
  uri: string | null | undefined,
  extension = "jpg",
): Promise<MediaResolution> {
  if (!uri) return UNAVAILABLE;
  try {
    if (uri.startsWith("blob:")) return await resolveBlob(purpose, uri, extension);
    return (await files.info(uri)).exists ? { path: uri, state: "ok" } : UNAVAILABLE;
  } catch {
    return UNAVAILABLE;
  }
}

async function resolveBlob(
  purpose: Purpose,
  uri: string,
  extension: string,
): Promise<MediaResolution> {
  const blob = parseBlobUri(uri);
  if (!blob || !EXTENSION.test(extension)) return UNAVAILABLE;
  // With the key: a relay can give the same id to the files of two people.
  const name = `${blobFileName(blob)}.${toHex(sha256(utf8(blob.keyB64)).subarray(0, 8))}`;
  const path = `${files.cacheDirectory}${OPENED_PREFIX}${name}.${extension}`;
  if (!isAway()) isPurgedForAbsence = false;
  const isWanted = () => purpose === "sending" || !(isPurgedForAbsence && isAway());
  const mayAsk = purpose !== "looking";
  return whileBringing(keptFileOf(blob), () => openedCopy(uri, blob, path, isWanted, mayAsk));
}

async function openedCopy(
  uri: string,
  blob: BlobRef,
  path: string,
  isWanted: () => boolean,
  mayAsk: boolean,
): Promise<MediaResolution> {
  await lastPurge; // or the copy that is found could be gone a moment later
  if ((await files.info(path)).exists) return { path, state: "ok" };
  for (const isKeptWrong of [false, true]) {
    if (!mayAsk && (isKeptWrong || (await keptBytesOf(uri)) === 0)) return UNAVAILABLE;
    const state = await persistEncryptedBlob(uri, isKeptWrong);
    if (state !== "ok") return isKeptWrong ? UNAVAILABLE : { path: null, state };
    let outcome: Outcome = "purged";
    while (outcome === "purged") {
      if (!isWanted()) return UNAVAILABLE;
      outcome = await shareCopy(`${path} ${blob.keyB64}`, () => open(blob, path));
    }
    if (outcome === "opened") return { path, state };
  }
  return UNAVAILABLE;
}

/** "purged": in the middle of it, which says nothing of the file. */
type Outcome = "opened" | "wrong" | "purged";

const shareCopy = sharedWork<Outcome>();

/** One after the other: several films at once need more memory than a phone has. */
function open(blob: BlobRef, path: string): Promise<Outcome> {
  const purgesBefore = purges;
  return inTurn(locks.mediaOpening, async () =>
    purges === purgesBefore ? openNow(blob, path, purgesBefore) : "purged",
  );
}

function openNow(blob: BlobRef, path: string, purgesBefore: number): Promise<Outcome> {
  return withScratchFile(
    (unique) => `${path}.${unique}`,
    async (copy) => {
      const fileKey = { key: fromB64(blob.keyB64), nonce: fromB64(blob.nonceB64) };
      const opening = openFile(keptFileOf(blob), copy, fileKey);
      const isOpened = await opening.catch((error: unknown) => {
        if (purges === purgesBefore) throw error;
      });
      if (purges !== purgesBefore) return "purged";
      if (!isOpened) return "wrong";
      await files.move(copy, path);
      return "opened";
    },
  );
}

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
  isPurgedForAbsence = isAway();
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
