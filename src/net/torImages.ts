import { sha256 } from "@/crypto/primitives";
import { files } from "@/platform/files";
import { toHex, utf8 } from "@/utils/encoding";
import { isOnionUrl, mustUseTor } from "./relayFetch";
import { isTorAvailable, startTor, torHttpDownload } from "./tor";

/** Remote pictures, fetched over Tor into files that views can show. */

const KEY_LENGTH = 32;
const inFlight = new Map<string, Promise<string | null>>();

/** The HTTP status, whatever it is; null when no answer came. */
export async function torDownloadTo(url: string, file: string): Promise<number | null> {
  try {
    if (!mustUseTor(url)) return await downloadDirectly(url, file);
    if (!isTorAvailable()) return null;
    await startTor();
    return await torHttpDownload(url, file);
  } catch {
    return null;
  }
}

async function downloadDirectly(url: string, file: string): Promise<number> {
  const response = await fetch(url);
  await files.writeBytes(file, new Uint8Array(await response.arrayBuffer()));
  return response.status;
}

/** The picture's local file; null when it can't be had. */
export async function torCachedImage(url: string): Promise<string | null> {
  if (!/^https:\/\//i.test(url) && !isOnionUrl(url)) return null;
  const key = toHex(sha256(utf8(url))).slice(0, KEY_LENGTH);
  const download =
    inFlight.get(key) ??
    fetchImage(url, `${files.cacheDirectory}tor-media/${key}`)
      .catch(() => null)
      .finally(() => inFlight.delete(key));
  inFlight.set(key, download);
  return download;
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
