import { files } from "@/platform/files";
import { OPENED_PREFIX } from "@/utils/mediaPaths";

/** Of a file system's 255 bytes these need 240 at most. */
const MAX_LENGTH = 80;
const NOT_IN_NAMES = /[\p{Cc}\p{Cs}:*?"<>|]+/gu;

const lastPart = (path: string): string => path.slice(path.search(/[^/\\]*$/));

/** Its end, which tells the kind of file, without any path: the name may come from a peer. */
function fileNameOf(name: string): string {
  const plain = lastPart(name).slice(-MAX_LENGTH).replace(NOT_IN_NAMES, " ").trim();
  return /^\.*$/.test(plain) ? "file" : plain;
}

/**
 * The file under the name that another app is to show, or as it is where there is no room for a copy.
 * The copy goes with all decrypted ones, and with those of its message.
 */
export async function namedCopy(path: string, name: string): Promise<string> {
  const folder = `${OPENED_PREFIX}${lastPart(path).replace(OPENED_PREFIX, "")}.named`;
  const copy = `${files.cacheDirectory}${folder}/${encodeURIComponent(fileNameOf(name))}`;
  return files.copy(path, copy).then(
    () => copy,
    () => path,
  );
}
