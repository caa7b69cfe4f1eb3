import { getHomeRelay, homeRelayBaseUrl } from "@/net/homeRelay";
import { fetchPowChallengeAt, solvePoW } from "@/net/proofOfWork";
import { withoutTrailingSlash } from "@/net/relay";
import { mustUseTor } from "@/net/relayFetch";
import { isTorAvailable, type TorHttpAnswer, torHttpUpload } from "@/net/tor";
import { startTorAndWait } from "@/net/torOnTheWay";
import { files } from "@/platform/files";
import { pause } from "@/platform/time/pause";
import { translate } from "@/runtime/services";
import type { MessageAttachment } from "@/types/message";
import { toB64 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { isText, parseRecord } from "@/utils/json";
import { locks } from "@/utils/locks";
import { keptFileOf } from "@/utils/mediaPaths";
import { messageOf } from "@/utils/messageOf";
import { WordedError } from "@/utils/wordedError";
import { nacl } from "../primitives";
import { formatBlobUri, isBlobId, parseBlobUri } from "./blobUri";
import { ATTEMPT_DELAYS_MS, deletePersistedMedia } from "./keptBlobs";
import { withScratchFile } from "./scratchFiles";
import { MAX_FILE_BYTES, sealFile } from "./sealedFiles";

/** Encrypts files and leaves them at the home relay, for whoever gets the reference. */

export const UPLOAD_PREFIX = "upload_tmp_";
const OCTETS = { "Content-Type": "application/octet-stream" };

/** What every phone can show or open. */
const KNOWN_TYPES: ReadonlySet<string> = new Set([
  "image/jpeg",
  "image/png",
  "image/gif",
  "image/webp",
  "video/mp4",
  "video/quicktime",
  "audio/mpeg",
  "audio/mp4",
  "audio/m4a",
  "audio/x-m4a",
  "audio/aac",
  "audio/ogg",
  "audio/webm",
  "application/pdf",
  "application/msword",
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  "text/plain",
]);

/** Null when there is no Tor, or no answer. */
export async function uploadFileToRelay(url: string, file: string): Promise<TorHttpAnswer | null> {
  if (mustUseTor(url)) {
    if (!isTorAvailable()) return null;
    try {
      await startTorAndWait();
    } catch {
      return null;
    }
    return torHttpUpload(url, file, OCTETS);
  }
  const body = (await files.readBytes(file)) as Uint8Array<ArrayBuffer>;
  const response = await fetch(url, { method: "POST", headers: OCTETS, body });
  return { status: response.status, body: await response.text() };
}

async function proveWork(relay: string): Promise<string> {
  try {
    const { challenge, difficulty } = await fetchPowChallengeAt(`${relay}/blob/challenge`);
    const nonce = await solvePoW(challenge, difficulty);
    return `powChallenge=${encodeURIComponent(challenge)}&powNonce=${encodeURIComponent(nonce)}`;
  } catch (error) {
    throw new Error(`blob_pow_failed: ${messageOf(error)}`);
  }
}

/** The relay's answer. */
async function uploadOnce(relay: string, file: string): Promise<string> {
  const proof = await proveWork(relay);
  const answer = await uploadFileToRelay(`${relay}/blob/upload?${proof}`, file);
  if (!answer) throw new Error("upload_transport_unavailable");
  if (answer.status !== 200) throw new Error(`upload_http_${answer.status}`);
  return answer.body;
}

async function upload(relay: string, file: string): Promise<{ id: string; token: string }> {
  let failure: unknown = new Error("upload_not_attempted");
  for (const delayMs of ATTEMPT_DELAYS_MS) {
    if (delayMs > 0) await pause(delayMs);
    try {
      return parseAnswer(await uploadOnce(relay, file));
    } catch (error) {
      if (error instanceof MalformedAnswerError) throw error;
      failure = error;
    }
  }
  const reason = messageOf(failure);
  const Failure = IS_REFUSAL.test(reason) ? Error : UploadUnansweredError;
  throw new Failure(`Failed to upload media: ${reason}`);
}

/** The file or its sender: a later attempt would end in the same way. */
const IS_REFUSAL = /http[_ ]4\d\d$/i;

/** The relay can't be reached, or isn't itself. */
export class UploadUnansweredError extends Error {}

/** The relay has the file, but nobody knows under which name. */
class MalformedAnswerError extends Error {}

function parseAnswer(body: string): { id: string; token: string } {
  const { id, token } = parseRecord(body) ?? {};
  if (!isBlobId(id)) throw new MalformedAnswerError("Failed to upload media: malformed answer");
  return { id, token: isText(token) ? token : "" };
}

/** For the own bubble: it need not be downloaded again. */
async function keepCiphertext(file: string, uri: string): Promise<void> {
  const blob = parseBlobUri(uri);
  if (!blob) return;
  const kept = keptFileOf(blob);
  await files.move(file, kept).catch(() => files.copy(file, kept));
}

const isTooLarge = async (file: string): Promise<boolean> =>
  (await files.info(file)).size > MAX_FILE_BYTES;

/**
 * Gives the reference for the message. Fails with "file_too_large" or "file_type_not_allowed"; a file
 * of any type goes when none is given.
 */
export async function encryptAndUploadMedia(file: string, mimeType?: string): Promise<string> {
  const home = getHomeRelay(); // before any wait: another profile may have another one
  const relay = withoutTrailingSlash(homeRelayBaseUrl());
  if (await isTooLarge(file)) throw new Error("file_too_large");
  if (mimeType && !KNOWN_TYPES.has(mimeType)) throw new Error("file_type_not_allowed");
  const key = nacl.randomBytes(nacl.secretbox.keyLength);
  const nonce = nacl.randomBytes(nacl.secretbox.nonceLength);
  const nameOf = (unique: string) =>
    `${files.cacheDirectory}${UPLOAD_PREFIX}${Date.now()}_${unique}`;
  return withScratchFile(nameOf, async (sealed) => {
    // One at a time, for each is held in memory.
    await inTurn(locks.mediaSealing, () => sealFile(file, sealed, { key, nonce }));
    const { id, token } = await upload(relay, sealed);
    const uri = formatBlobUri(id, toB64(key), toB64(nonce), token, home?.onion);
    await keepCiphertext(sealed, uri).catch(() => {});
    return uri;
  });
}

/** A file as pickers give it. */
export interface PickedItem extends Omit<MessageAttachment, "type" | "mimeType"> {
  /** Its MIME type. */
  type?: string;
}

/** Only files keep their names, and can be opened by other apps. */
export function attachmentTypeOf({
  type = "",
  fileName,
}: Pick<PickedItem, "type" | "fileName">): MessageAttachment["type"] {
  if (fileName && (type.startsWith("audio/") || !KNOWN_TYPES.has(type))) return "file";
  if (type.startsWith("video/")) return "video";
  if (type.startsWith("audio/")) return "audio";
  if (type.startsWith("image/")) return "image";
  return fileName ? "file" : "image";
}

/** Names the first that is. To be called before any of them is uploaded: it would be in vain. */
export async function refuseTooLarge(
  items: readonly Pick<PickedItem, "uri" | "fileName">[],
): Promise<void> {
  for (const { uri, fileName: name } of items) {
    if (!(await isTooLarge(uri))) continue;
    if (name) throw new WordedError(translate("failures.fileTooLarge", { name }));
    throw new Error("file_too_large");
  }
}

/**
 * All of them, or none: one that fails takes the others with it. What has a name was picked as a file,
 * and may be of any type.
 */
export async function encryptAndUploadAll(
  items: readonly PickedItem[],
): Promise<MessageAttachment[]> {
  const uploads = items.map(({ uri, type, fileName }) =>
    encryptAndUploadMedia(uri, fileName ? undefined : type),
  );
  try {
    const uris = await Promise.all(uploads);
    return items.map((item, i) => ({
      ...item,
      type: attachmentTypeOf(item),
      mimeType: item.type,
      uri: uris[i] ?? "",
    }));
  } catch (error) {
    for (const upload of uploads) void upload.then(deletePersistedMedia).catch(() => {});
    throw error;
  }
}
