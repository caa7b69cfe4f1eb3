import { files } from "@/platform/files";
import { withTimeLimit } from "@/platform/time/timeLimit";

const LIMIT_MS = 60_000;

/** A file for others. Fails in the end also where the storage never answers: the user waits for it. */
export const writeOut = (uri: string, bytes: Uint8Array): Promise<void> =>
  withTimeLimit(LIMIT_MS, "the storage hangs", () => files.writeBytes(uri, bytes));
