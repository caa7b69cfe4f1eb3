import { sha256 } from "@/crypto/primitives";
import { files } from "@/platform/files";
import { toHex, utf8 } from "@/utils/encoding";
import { sharedWork } from "@/utils/sharedWork";
import { isOnionUrl, mustUseTor } from "./relayFetch";
import { isTorAvailable, torHttpDownload } from "./tor";
import { startTorAndWait } from "./torOnTheWay";

/** Remote pictures, fetched over Tor into files that views can show. */

const KEY_LENGTH = 32;
const shareDownload = sharedWork<string | null>();

/**
 * The HTTP status, whatever it is; null when no answer came, or one of more than `maxBytes`. Then a
 * part of it may stand in the file.
 */
export async function torDownloadTo(
  url: string,
  file: string,
  maxBytes?: number,
): Promise<number | null> {
  try {
    if (!mustUseTor(url)) return await downloadDirectly(url, file, maxBytes);
    if (!isTorAvailable()) return null;
    await startTorAndWait();
    return await torHttpDownload(url, file, {}, undefined, maxBytes);
  } catch {
    return null;
  }
}

async function downloadDirectly(
  url: string,
  file: string,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<number | null> {
  const response = await fetch(url);
  const bytes = new Uint8Array(await response.arrayBuffer());
  if (bytes.length > maxBytes) return null;
  await files.writeBytes(file, bytes);
  return response.status;
}

/** The picture's local file; null when it can't be had. */
export async function torCachedImage(url: string): Promise<string | null> {
  if (!/^https:\/\//i.test(url) && !isOnionUrl(url)) return null;
  const key = toHex(sha256(utf8(url))).slice(0, KEY_LENGTH);
  const file = `${files.cacheDirectory}tor-media/${key}`;
  return shareDownload(key, () => fetchImage(url, file)).catch(() => null);
}

async function fetchImage(url: string, file: string): Promise<string | null> {
  if ((await files.info(file)).exists) return file;
  const part = `${file}.part`;
  if ((await torDownloadTo(url, part)) === 200) {
    await files.move(part, file);
    return file;
  }
  await files.remove(part);
  return null;
}
