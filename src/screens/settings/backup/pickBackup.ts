/*
 * Lets the user pick a document and turns it into a backup envelope, or into a word that says why
 * it isn't one. Whatever comes out, what was picked is removed in the end.
 */
import { type BackupEnvelope, isBackupEnvelope } from "@/crypto/backup";
import { files } from "@/platform/files";
import { pickers } from "@/platform/pickers";
import { withPickingGuard } from "@/platform/pickers/picking";
import { fromUtf8 } from "@/utils/encoding";
import { parseJson } from "@/utils/json";

const OPENING_BRACE = "{".charCodeAt(0);

async function readJson(uri: string): Promise<unknown> {
  const [first] = await files.readBytes(uri, 0, 1); // a film isn't read as a text
  // An empty file has no first byte, so it counts as no backup, too.
  return first === OPENING_BRACE ? parseJson(fromUtf8(await files.readBytes(uri))) : undefined;
}

/** Null when the user picks nothing. */
export async function pickBackup(): Promise<BackupEnvelope | "noBackup" | "noEnvelope" | null> {
  const picked = await withPickingGuard(() => pickers.pickDocuments());
  try {
    const [file] = picked;
    if (!file) return null;
    const content = await readJson(file.uri);
    if (content === undefined) return "noBackup";
    return isBackupEnvelope(content) ? content : "noEnvelope";
  } finally {
    // A file that can't be removed doesn't change the outcome.
    await Promise.allSettled(picked.map(({ uri }) => files.remove(uri)));
  }
}
