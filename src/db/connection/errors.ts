import { messageOf } from "@/utils/messageOf";

/** The stored key doesn't open the database file. */
export class DbKeyMismatchError extends Error {
  override name = "DbKeyMismatchError";
  constructor(detail: string) {
    super(`database key mismatch: ${detail}`);
  }
}

/** The call belongs to a profile that isn't the active one any more. */
export class ProfileChangedError extends Error {
  override name = "ProfileChangedError";
  constructor() {
    super("the active profile has changed");
  }
}

export class DbInitExhaustedError extends Error {
  override name = "DbInitExhaustedError";
}

export const isKeyMismatch = (error: unknown): boolean =>
  /not a database|SQLITE_NOTADB|file is encrypted/i.test(messageOf(error));

/** The phone's database module isn't ready; another try may work. */
export const isNativeNotReady = (error: unknown): boolean =>
  messageOf(error).includes("NullPointerException");

/** A new connection may do better. */
export const isRecoverable = (error: unknown): boolean =>
  error instanceof Error &&
  /NullPointerException|has been rejected|Access to closed resource|NativeDatabase/.test(
    error.message,
  );
