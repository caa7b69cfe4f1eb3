import { files } from "@/platform/files";
import { randomUuid } from "../uuid";

/**
 * Files that are being written, until they are whole and move to their place. No two ever have the
 * same name: a transfer that ran into its time limit may still go on writing.
 */

const inUse = new Set<string>();

/** `work` moves the file away if it is to stay. */
export async function withScratchFile<T>(
  nameOf: (unique: string) => string,
  work: (uri: string) => Promise<T>,
): Promise<T> {
  const uri = nameOf(randomUuid());
  inUse.add(uri);
  try {
    return await work(uri);
  } finally {
    await files.remove(uri).catch(() => {});
    inUse.delete(uri);
  }
}

export const isInUse = (uri: string): boolean => inUse.has(uri);
