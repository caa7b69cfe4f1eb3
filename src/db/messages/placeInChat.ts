import type { SqliteConnection } from "@/platform/sqlite/types";
import type { Message } from "@/types/message";

/** "end": below what is there already, as it was written later, whatever the clocks say. */
export type PlaceInChat = "own_time" | "end";

/** Clocks that differ by more are wrong, and the order that they give is as good as any. */
const MAX_DIFFERENCE_MS = 5 * 60_000;

/**
 * The time under which a message is stored. Part of the transaction that stores it, so that of two
 * that come at once the second finds the first.
 */
export async function timeInChat(
  db: SqliteConnection,
  { id, chatId, createdAt }: Message,
  place: PlaceInChat,
): Promise<number> {
  if (place === "own_time") return createdAt;
  const row = await db.first<{ known: number | null; newest: number | null }>(
    `SELECT (SELECT created_at FROM messages WHERE id = ?) AS known,
            (SELECT max(created_at) FROM messages WHERE chat_id = ?) AS newest`,
    [id, chatId],
  );
  const { known = null, newest = null } = row ?? {};
  if (known !== null) return known;
  const isBefore = newest !== null && createdAt < newest;
  return isBefore && newest - createdAt <= MAX_DIFFERENCE_MS ? newest + 1 : createdAt;
}
