/*
 * Writes call records to the call_history table and reads them back for one contact, translating
 * between the record's camelCase fields and the snake_case columns.
 */
import type { CallRecord } from "@/types/call";
import { withDb } from "./core";
import { replaceRow } from "./rows";

type CallRow = {
  id: string;
  contact_id: string;
  direction: CallRecord["direction"];
  media: CallRecord["media"];
  status: CallRecord["status"];
  started_at: number;
  duration_s: number;
};

export const saveCall = (call: CallRecord): Promise<void> =>
  withDb((db) =>
    replaceRow(db, "call_history", {
      id: call.id,
      contact_id: call.contactId,
      direction: call.direction,
      media: call.media,
      status: call.status,
      started_at: call.startedAt,
      duration_s: call.durationS,
    }),
  );

export const getCallHistory = (contactId: string, limit = 50): Promise<CallRecord[]> =>
  withDb(async (db) => {
    // Sorting comes before the limit, so the oldest calls are the ones left out: of 60 calls with
    // a contact, the default returns the latest 50, newest first.
    const rows = await db.all<CallRow>(
      "SELECT * FROM call_history WHERE contact_id = ? ORDER BY started_at DESC LIMIT ?",
      [contactId, limit],
    );
    return rows.map((row) => ({
      id: row.id,
      contactId: row.contact_id,
      direction: row.direction,
      media: row.media,
      status: row.status,
      startedAt: row.started_at,
      durationS: row.duration_s,
    }));
  });
