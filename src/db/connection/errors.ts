import { messageOf } from "@/utils/messageOf";

/** The stored key doesn't open the database file, or nothing does: it is damaged. */
export class DbKeyMismatchError extends Error {
  override name = "DbKeyMismatchError";
  constructor(detail: string) {
    super(`database key mismatch: ${detail}`);
  }
}

export class DbInitExhaustedError extends Error {
  override name = "DbInitExhaustedError";
}

export const isKeyMismatch = (error: unknown): boolean =>
  /not a database|SQLITE_NOTADB|file is encrypted/i.test(messageOf(error));

/** Somewhere behind its start. One that is damaged there passes for one under another key. */
export const isDamaged = (error: unknown): boolean =>
  messageOf(error).includes("disk image is malformed");

/** The phone's database module isn't ready; another try may work. */
export const isNativeNotReady = (error: unknown): boolean =>
  messageOf(error).includes("NullPointerException");

/** A new connection may do better. */
export const isRecoverable = (error: unknown): boolean =>
  error instanceof Error &&
  /NullPointerException|has been rejected|Access to closed resource|NativeDatabase|is locked|disk I\/O error/.test(
    error.message,
  );
