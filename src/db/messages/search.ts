import type { SqliteConnection } from "@/platform/sqlite/types";
import { pause } from "@/platform/time/pause";
import { type OfEachMarker, tagsWith } from "@/types/markers";
import type { Message } from "@/types/message";
import { guardProfile, withDb } from "../core";
import {
  AFTER_NEWEST,
  IS_OLDER,
  isShown,
  type MessageKey,
  type MessageRow,
  NEWEST_FIRST,
  openMessageBody,
  parseAttachments,
  readMessageRows,
  toMessage,
} from "./rows";

export const SEARCH_RESULT_LIMIT = 200;
/** Bodies are sealed, so every row that is searched has to be opened. */
export const SEARCH_SCAN_LIMIT = 5000;
/** Rows that are read and opened at once. */
const STEP = 250;

const SEARCHED: OfEachMarker<"nothing" | "file_name" | "all"> = {
  image: "nothing",
  video: "nothing",
  audio: "nothing",
  file: "file_name",
  multi: "nothing",
  viewonce: "nothing",
  gif: "nothing",
  sticker: "nothing",
  location: "nothing",
  contact: "all",
  poll: "nothing",
  post: "all",
  call: "nothing",
  group_invite: "nothing",
  join_request: "nothing",
};
const WITHOUT_TEXT = new RegExp(`^\\[(?:${tagsWith(SEARCHED, "nothing")})[:\\]]`);
const WITH_FILE_NAME = new RegExp(`^\\[(?:${tagsWith(SEARCHED, "file_name")}):([^:]*)`);

/** What a search sees of a body; null for one without text of its own. */
export function searchableText(body: string): string | null {
  if (WITHOUT_TEXT.test(body)) return null;
  const [, text = body] = WITH_FILE_NAME.exec(body) ?? [];
  return text.trim() || null;
}

/** What a search sees of a message: its text, and the names of the files that came with it. */
export function textForSearch(message: Pick<Message, "body" | "attachments">): string | null {
  const text = searchableText(message.body);
  const files = message.attachments?.filter(({ type }) => type === "file") ?? [];
  const names = files.flatMap(({ fileName }) => fileName?.trim() || []).join(", ");
  if (text?.includes(names)) return text; // where nothing was written the names are the text
  return [text, names].filter(Boolean).join(", ") || null;
}

const readSearchedRows = (
  db: SqliteConnection,
  before: MessageKey,
  limit: number,
): Promise<MessageRow[]> =>
  readMessageRows(
    db,
    `${IS_OLDER} AND deleted = 0 AND ${isShown()}
     AND (type IS NULL OR type NOT IN ('image', 'video', 'audio', 'view_once')
       OR (type <> 'view_once' AND attachments IS NOT NULL))
     ORDER BY ${NEWEST_FIRST} LIMIT ?`,
    [before.createdAt, before.id, limit],
  );

/**
 * Newest first. Goes through the messages in steps, and leaves the thread to others in between. The
 * signal ends it there.
 */
export async function searchMessages(
  query: string,
  {
    limit = SEARCH_RESULT_LIMIT,
    scan = SEARCH_SCAN_LIMIT,
    signal,
  }: { limit?: number; scan?: number; signal?: AbortSignal } = {},
): Promise<Message[]> {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return [];
  const checkProfile = guardProfile();
  const found = new Map<string, Message>();
  let before = AFTER_NEWEST;
  for (let left = scan; left > 0 && found.size < limit; left -= STEP) {
    const step = Math.min(left, STEP);
    const rows = await withDb((db) => readSearchedRows(db, before, step));
    for (const row of rows) {
      const body = await openMessageBody(row.body);
      const text = textForSearch({ body, attachments: parseAttachments(row.attachments) });
      if (text?.toLowerCase().includes(wanted)) found.set(row.id, await toMessage(row));
    }
    const last = rows.at(-1);
    if (!last || rows.length < step) break;
    before = { createdAt: last.created_at, id: last.id };
    await pause();
    checkProfile();
    if (signal?.aborted) return [];
  }
  return [...found.values()].slice(0, limit);
}
