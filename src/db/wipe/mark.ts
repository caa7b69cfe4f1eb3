import { files } from "@/platform/files";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { fromUtf8, utf8 } from "@/utils/encoding";
import { isText, parseList } from "@/utils/json";
import { ss } from "@/utils/secureStore";

/**
 * Stands while a wipe runs, so that the next start finishes one that was cut off. It lies in a file
 * and in the secure store, as one of them may fail, and the file names the profiles, which nothing
 * else may tell any more. It counts even if it can't be read: a full disk leaves an empty file.
 */
const ITEM = "orvel.wipe.v1";
const markFile = (): string => `${files.documentDirectory}wipe.json`;

/** Where neither can be written, the wipe begins without it. */
const LIMIT_MS = 300;

/** Ends as soon as a kill can't undo the wipe any more. Never fails. */
export async function markWipe(slot: string): Promise<void> {
  const writeEither = () => Promise.any([ss.set(ITEM, JSON.stringify([slot])), nameInMark([slot])]);
  await withTimeLimit(LIMIT_MS, "no mark can be written", writeEither).catch(() => {});
}

export const nameInMark = (slots: readonly string[]): Promise<void> =>
  files.writeBytes(markFile(), utf8(JSON.stringify(slots)));

/** The profiles that it names; null when no wipe was begun. Fails when that can't be told. */
export async function readWipeMark(): Promise<string[] | null> {
  const { exists } = await files.info(markFile());
  if (!exists) return slotsIn(await ss.get(ITEM));
  const bytes = await files.readBytes(markFile()).catch(() => new Uint8Array());
  return slotsIn(fromUtf8(bytes));
}

const slotsIn = (text: string | null): string[] | null =>
  text === null ? null : (parseList(text, isText) ?? []);

/** The file goes last: it is looked at first. */
export async function dropWipeMark(): Promise<void> {
  await ss.delete(ITEM);
  await files.remove(markFile());
}
