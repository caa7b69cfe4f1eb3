import { files } from "@/platform/files";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { fromB64 } from "@/utils/encoding";
import { isText } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { dbEncKeySlot, getActiveDbSlot, slotOfDatabaseFile } from "@/utils/slots";
import { databaseFolder } from "./connection/databaseFile";
import { withDb } from "./core";
import { decryptSecretOrNull } from "./fieldEnvelope";
import { readFileNames } from "./messages/otherProfiles";

/**
 * Copies of what is to be posted later. They lie among the documents as they are, and only the posts in the
 * queues name them.
 */

const NAMES = /(?:scheduledposts|channelposts)\/[\w.-]+/g;

const OPTIONS = `SELECT post_meta AS file FROM scheduled_messages
  WHERE post_meta IS NOT NULL AND status IN ('pending', 'draft', 'failed')`;

/** Fails when it can't be told. */
async function namedIn(sealed: readonly string[], key?: Uint8Array): Promise<string[]> {
  const opened = await Promise.all(sealed.map((options) => decryptSecretOrNull(options, key)));
  if (!opened.every(isText)) throw new Error("a post can't be read");
  const names = opened.flatMap((options) => options.match(NAMES) ?? []);
  return names.map((name) => files.documentDirectory + name);
}

/** For a profile that isn't the active one. */
export async function stagedFilesOfProfile(slot: string): Promise<string[]> {
  const key = await ss.get(dbEncKeySlot(slot));
  return key ? namedIn(await readFileNames(slot, OPTIONS), fromB64(key)) : [];
}

async function stagedFilesOfActive(db: SqliteConnection): Promise<string[]> {
  const rows = await db.all<{ file: string }>(OPTIONS);
  return namedIn(rows.map(({ file }) => file));
}

/** Those of the files that no post needs, whichever profile has it. */
export const findUnneededStaged = (uris: readonly string[]): Promise<string[]> =>
  withDb(async (db) => {
    const needed = new Set(await stagedFilesOfActive(db));
    const slots = (await files.list(databaseFolder())).map(slotOfDatabaseFile).filter(isText);
    for (const slot of slots) {
      if (slot === getActiveDbSlot()) continue;
      for (const uri of await stagedFilesOfProfile(slot)) needed.add(uri);
    }
    return uris.filter((uri) => !needed.has(uri));
  });
