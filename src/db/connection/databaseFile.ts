import { files } from "@/platform/files";
import { openDatabase } from "@/platform/sqlite";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { equalBytes, utf8 } from "@/utils/encoding";
import { DbKeyMismatchError, isKeyMismatch } from "./errors";

/** The files of a database: opening with the key, and encrypting one that an old version left. */

const HEADER = utf8("SQLite format 3\0");
const EXPORT_SUFFIX = ".sqlcipher-enc";
const COMPANIONS = ["-wal", "-shm", "-journal"];

export const databaseFolder = (): string => `${files.documentDirectory}SQLite/`;
const uriOf = (fileName: string): string => databaseFolder() + fileName;

/** Deletes a database with everything that can lie beside it. */
export async function deleteDatabaseFiles(fileName: string): Promise<void> {
  const names = [fileName, fileName + EXPORT_SUFFIX].flatMap((name) => [
    name,
    ...COMPANIONS.map((companion) => name + companion),
  ]);
  const results = await Promise.allSettled(names.map((name) => files.remove(uriOf(name))));
  for (const result of results) if (result.status === "rejected") throw result.reason;
}

/** Waits for one that hangs no longer than this: others may want to open the same file. */
const CLOSE_LIMIT_MS = 3_000;

export async function closeQuietly(db: SqliteConnection | null): Promise<void> {
  if (db) await withTimeLimit(CLOSE_LIMIT_MS, "", () => db.close()).catch(() => {});
}

const rawKey = (keyHex: string): string => `"x'${keyHex}'"`;

export async function openWithKey(fileName: string, keyHex: string): Promise<SqliteConnection> {
  const db = await openDatabase(fileName);
  try {
    await db.execute(`PRAGMA key = ${rawKey(keyHex)}`);
    return db;
  } catch (error) {
    await closeQuietly(db);
    throw error;
  }
}

/** False when the file is under another key or under none; every other failure is passed on. */
async function opensWith(fileName: string, keyHex: string): Promise<boolean> {
  let db: SqliteConnection | null = null;
  try {
    db = await openWithKey(fileName, keyHex);
    await db.first("SELECT count(*) FROM sqlite_master");
    return true;
  } catch (error) {
    if (isKeyMismatch(error)) return false;
    throw error;
  } finally {
    await closeQuietly(db);
  }
}

/** Null for an empty file. */
async function classifyDbFile(uri: string): Promise<"plaintext" | "encrypted" | null> {
  const start = await files.readBytes(uri, 0, HEADER.length);
  if (start.length === 0) return null;
  return equalBytes(start, HEADER) ? "plaintext" : "encrypted";
}

/** Whether there is a database that takes a key. Fails when that can't be told. */
export async function isEncrypted(fileName: string): Promise<boolean> {
  const database = uriOf(fileName);
  // An older version was stopped between deleting the plaintext file and moving the export.
  const uri = (await files.info(database)).exists ? database : database + EXPORT_SUFFIX;
  return (await files.info(uri)).exists && (await classifyDbFile(uri)) === "encrypted";
}

/** The plaintext file stays whole until the finished copy takes its place. */
async function encryptPlaintextFile(fileName: string, keyHex: string): Promise<void> {
  const exported = uriOf(fileName + EXPORT_SUFFIX);
  const exportPath = exported.replace("file://", "").replaceAll("'", "''");
  const db = await openDatabase(fileName);
  try {
    const version = await db.first<{ user_version: number }>("PRAGMA user_version");
    await db.execute(
      `ATTACH DATABASE '${exportPath}' AS encrypted KEY ${rawKey(keyHex)};
       SELECT sqlcipher_export('encrypted');
       PRAGMA encrypted.user_version = ${version?.user_version ?? 0};
       DETACH DATABASE encrypted;`,
    );
  } catch (error) {
    await closeQuietly(db);
    throw isKeyMismatch(error) ? new DbKeyMismatchError("export rejected the file") : error;
  }
  await db.close();
  for (const companion of COMPANIONS) await files.remove(uriOf(fileName) + companion);
  await files.move(exported, uriOf(fileName));
}

/** Brings a file that an older version left in plain text, or half encrypted, under the key. */
export async function migratePlaintextIfNeeded(fileName: string, keyHex: string): Promise<void> {
  const uri = uriOf(fileName);
  const leftover = fileName + EXPORT_SUFFIX;
  const [database, unfinished] = await Promise.all([files.info(uri), files.info(uriOf(leftover))]);
  if (!database.exists) {
    // An older version was stopped after it had deleted the plaintext file.
    const adopt = unfinished.exists && unfinished.size > 0 && (await opensWith(leftover, keyHex));
    if (adopt) await files.move(uriOf(leftover), uri);
    return;
  }
  if (unfinished.exists) await files.remove(uriOf(leftover));
  if (database.size === 0) return;
  // The rule by far. Whether it is under this key shows at the first read.
  if ((await classifyDbFile(uri).catch(() => null)) === "encrypted") return;
  if (!(await opensWith(fileName, keyHex))) await encryptPlaintextFile(fileName, keyHex);
}
