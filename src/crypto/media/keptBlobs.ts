import { getHomeRelay, homeRelayBaseUrl, isForeign, officialRelayBaseUrl } from "@/net/homeRelay";
import { relayBaseUrl, withoutTrailingSlash } from "@/net/relay";
import { torDownloadTo } from "@/net/torImages";
import { files } from "@/platform/files";
import { pause } from "@/platform/time/pause";
import { whileBringing } from "@/utils/bringing";
import { keptFileOf } from "@/utils/mediaPaths";
import { sharedWork } from "@/utils/sharedWork";
import { type BlobRef, parseBlobUri } from "./blobUri";
import { withScratchFile } from "./scratchFiles";
import { MAX_SEALED_BYTES } from "./sealedFiles";

/** Encrypted files as the relay has them, kept until their message is deleted. */

/** "expired": the relay no longer has it. "unavailable": anything else. */
export type BlobState = "ok" | "expired" | "unavailable";

/** Before each attempt of a transfer. */
export const ATTEMPT_DELAYS_MS = [0, 500, 1500] as const;

const GONE = [404, 410];
const TOO_LARGE = 413;
const PART = ".part";

export const isPartOfDownload = (name: string): boolean => name.endsWith(PART);

/**
 * A reference without a host comes from someone on the official relay, or is one's own: then the
 * blob lies at the home relay.
 */
function relaysOf({ host }: BlobRef): string[] {
  if (host) return [relayBaseUrl(host)];
  return getHomeRelay() ? [officialRelayBaseUrl(), homeRelayBaseUrl()] : [homeRelayBaseUrl()];
}

/** It names a relay that isn't ours. That may be its sender's, who then learns of each request. */
export function isElsewhere(uri: string): boolean {
  const host = parseBlobUri(uri)?.host;
  return Boolean(host) && isForeign({ relayOnion: host });
}

function downloadUrl(relay: string, { id, token }: BlobRef): string {
  const query = token ? `?t=${encodeURIComponent(token)}` : "";
  return `${withoutTrailingSlash(relay)}/blob/download/${id}${query}`;
}

/** Told of each attempt, also where nothing of it is kept. */
type NoteBytes = (bytes: number) => void;

/**
 * The HTTP status. The file is whole or absent: it gets its name when all of it is there. Its size is
 * up to a host that a peer may have chosen, and counts also when the download hasn't come to an end.
 */
const download = (url: string, blob: BlobRef, noteBytes: NoteBytes): Promise<number | null> =>
  withScratchFile(
    (unique) => `${keptFileOf(blob)}.${unique}${PART}`,
    async (part) => {
      const status = await torDownloadTo(url, part, MAX_SEALED_BYTES);
      const { size } = await files.info(part);
      noteBytes(size);
      if (size > MAX_SEALED_BYTES) return TOO_LARGE;
      if (status === 200) await files.move(part, keptFileOf(blob));
      return status;
    },
  );

async function keep(blob: BlobRef, isKeptWrong: boolean, noteBytes: NoteBytes): Promise<BlobState> {
  if (!isKeptWrong && (await files.info(keptFileOf(blob))).exists) return "ok";
  const urls = new Set(relaysOf(blob).map((relay) => downloadUrl(relay, blob)));
  for (const delayMs of ATTEMPT_DELAYS_MS) {
    if (delayMs > 0) await pause(delayMs);
    for (const url of [...urls]) {
      const status = await download(url, blob, noteBytes).catch(() => null);
      if (status === 200) return "ok";
      if (status === TOO_LARGE) return "unavailable";
      if (status !== null && GONE.includes(status)) urls.delete(url);
    }
    if (urls.size === 0) return "expired";
  }
  return "unavailable";
}

const shareDownload = sharedWork<BlobState>();

/**
 * Never fails. Calls at the same moment share one download. `isKeptWrong`: the file that is kept
 * doesn't open, and another one takes its place when there is one.
 */
export async function persistEncryptedBlob(
  uri: string,
  isKeptWrong = false,
  noteBytes: NoteBytes = () => {},
): Promise<BlobState> {
  const blob = parseBlobUri(uri);
  if (!blob) return "unavailable";
  const bring = () => whileBringing(keptFileOf(blob), () => keep(blob, isKeptWrong, noteBytes));
  return shareDownload(uri, bring).catch(() => "unavailable");
}

/** 0 while the file isn't here. */
export async function keptBytesOf(uri: string): Promise<number> {
  const blob = parseBlobUri(uri);
  return blob ? (await files.info(keptFileOf(blob))).size : 0;
}

export async function deletePersistedMedia(uri: string): Promise<void> {
  const blob = parseBlobUri(uri);
  if (blob) await files.remove(keptFileOf(blob)).catch(() => {});
}
