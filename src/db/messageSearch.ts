/*
 * Searches message texts by opening sealed bodies one after the other, since the database can't
 * compare them itself. The query narrows the rows to live ones of types that can hold text, newest
 * first, and the loop reduces each body to its searchable part before comparing without regard to
 * case.
 */
import type { Message } from "@/types/message";
import { withDb } from "./core";
import { openMessageBody, readMessageRows, toMessage } from "./messageRows";

export const SEARCH_RESULT_LIMIT = 200;
/** Bodies are sealed, so every row that is searched has to be opened. */
export const SEARCH_SCAN_LIMIT = 5000;

const FILE_MARKER = "[file:";
const MARKER_WITHOUT_TEXT =
  /^\[(image|video|audio|gif|sticker|viewonce|location|poll|call|join_request|group_invite|multi)[:\]]/;

/** What a search sees of a body; null for one without text of its own. */
export function searchableText(body: string): string | null {
  if (MARKER_WITHOUT_TEXT.test(body)) return null;
  // "[file:Report.pdf:blob:x]" gives "Report.pdf"; what follows the name is not searched.
  const text = body.startsWith(FILE_MARKER) ? body.slice(FILE_MARKER.length).split(":")[0] : body;
  return text?.trim() || null;
}

/** Newest first. */
export async function searchMessages(
  query: string,
  {
    limit = SEARCH_RESULT_LIMIT,
    scan = SEARCH_SCAN_LIMIT,
    now = Date.now(),
  }: { limit?: number; scan?: number; now?: number } = {},
): Promise<Message[]> {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return [];
  return withDb(async (db) => {
    const rows = await readMessageRows(
      db,
      `deleted = 0 AND (expires_at IS NULL OR expires_at > ?)
       AND (type IS NULL OR type NOT IN ('image', 'video', 'audio', 'view_once'))
       ORDER BY created_at DESC LIMIT ?`,
      [now, scan],
    );
    const found: Message[] = [];
    for (const row of rows) {
      // Checked before the next body is opened, so no row is decrypted in vain once the limit is
      // reached.
      if (found.length >= limit) break;
      const text = searchableText(await openMessageBody(row.body));
      if (text?.toLowerCase().includes(wanted)) found.push(await toMessage(row));
    }
    return found;
  });
}
