import { withDb } from "./core";
import { decryptSecretOrNull } from "./fieldEnvelope";

/** The drafts of all chats that have one, by chat id. */
export const getAllDrafts = (): Promise<Record<string, string>> =>
  withDb(async (db) => {
    const rows = await db.all<{ chat_id: string; draft: string }>(
      "SELECT chat_id, draft FROM chat_state WHERE draft IS NOT NULL",
    );
    const drafts: Record<string, string> = {};
    for (const { chat_id, draft } of rows) {
      const text = await decryptSecretOrNull(draft);
      if (text) drafts[chat_id] = text;
    }
    return drafts;
  });
