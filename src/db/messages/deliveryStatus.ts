import type { SqliteConnection } from "@/platform/sqlite/types";
import { DELIVERY_STATUSES, type DeliveryStatus } from "@/types/message";

/** "failed" stands outside this order. */
const ORDER: readonly DeliveryStatus[] = ["pending", "sent", "delivered", "read"];

/** What a stored or received text means; null when it is no status. */
export const parseDeliveryStatus = (value: unknown): DeliveryStatus | null =>
  DELIVERY_STATUSES.find((status) => status === value) ?? null;

/**
 * The status of a message after a new one has come in. It only moves forward; a failure counts
 * while nothing says that the message has arrived, and only a retry ends it.
 */
export function nextDeliveryStatus(current: DeliveryStatus, next: DeliveryStatus): DeliveryStatus {
  if (current === "failed") return next === "pending" ? "pending" : "failed";
  if (next === "failed") return current === "pending" || current === "sent" ? "failed" : current;
  return ORDER.indexOf(next) > ORDER.indexOf(current) ? next : current;
}

/**
 * The part of `advanceMessageDelivery` that runs on an open connection. The time of a message runs at the
 * latest from when somebody tells that it has left.
 */
export async function advanceDelivery(
  db: SqliteConnection,
  id: string,
  status: DeliveryStatus,
): Promise<void> {
  const row = await db.first<{ delivery_status: string | null }>(
    "SELECT delivery_status FROM messages WHERE id = ?",
    [id],
  );
  if (!row) return;
  const current = parseDeliveryStatus(row.delivery_status) ?? "sent";
  const next = nextDeliveryStatus(current, status);
  if (next !== current) {
    const leftAt = ORDER.indexOf(next) > 0 ? Date.now() : null;
    await db.run(
      `UPDATE messages SET delivery_status = ?, expires_at = coalesce(expires_at, ? + lifetime_ms)
       WHERE id = ?`,
      [next, leftAt, id],
    );
  }
}
