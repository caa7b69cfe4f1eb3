import { files } from "@/platform/files";
import { later } from "@/platform/time/pause";
import { writeOut } from "./writeOut";

/** Files in the cache that were made to be handed to other apps. */

export const BACKUP_PREFIX = "corvane-backup-";
export const EXPORT_PREFIX = "orvel_export_";
/** Some apps read the file only after the share sheet has closed. */
const KEPT_MS = 10 * 60_000;

export interface ExportedFile {
  uri: string;
  name: string;
  /** Chats that couldn't be read. */
  unread: string[];
}

export const removeExport = (uri: string): Promise<void> => files.remove(uri).catch(() => {});

/** Gives its address. It isn't kept for long. */
export async function writeExported(name: string, bytes: Uint8Array): Promise<string> {
  const uri = (files.cacheDirectory || files.documentDirectory) + name;
  later(KEPT_MS, () => void removeExport(uri));
  await writeOut(uri, bytes);
  return uri;
}

/** Of an app that was ended before their time was over. */
export async function removeLeftExports(): Promise<void> {
  const names = await files.list(files.cacheDirectory);
  const left = names.filter((name) =>
    [BACKUP_PREFIX, EXPORT_PREFIX].some((prefix) => name.startsWith(prefix)),
  );
  await Promise.all(left.map((name) => removeExport(files.cacheDirectory + name)));
}
