/*
 * Turns the outcome of a try into the stored state of its row, and works out which clock a row
 * goes by. Each change goes to the database first and then to the store's list. Outcomes without a
 * branch, such as "unanswered" or "held", leave the row as it is, so it stays due.
 */
import {
  incrementScheduledRetry,
  markScheduledFailed,
  markScheduledSent,
  saveScheduled,
} from "@/db/local";
import { WRONG_DATE_MS } from "@/net/expiryClock";
import { relayNow } from "@/net/relayClock";
import { decryptPostOptions, useScheduledMessages } from "@/store/scheduledMessages";
import { deleteStagedFiles, stagedFilesOf } from "@/store/scheduledMessages/posts";
import type { ScheduledMessage } from "@/types/queue";
import { isCurrent } from "./isCurrent";
import { MAX_ATTEMPTS, type Outcome } from "./outcome";

/** By the phone's clock, unless somebody has put that days ahead since the user chose the time. */
export function timeFor({ createdAt }: ScheduledMessage): number {
  const now = relayNow();
  // A row made under the wrong date has a createdAt just as far ahead; its sendAt was chosen by
  // that clock, which therefore still counts.
  const isAhead = Date.now() - now > WRONG_DATE_MS && createdAt - now < WRONG_DATE_MS;
  return isAhead ? now : Date.now();
}

/** The same weekday and time of day. Weeks that have passed are skipped. */
export function nextWeeklyTime(sendAt: number, now: number): number {
  const next = new Date(sendAt);
  // Steps by calendar day, so the local hour survives a change to summer time. At 16 days late it
  // tries 7, 14, then takes 21.
  do next.setDate(next.getDate() + 7);
  while (next.getTime() <= now);
  return next.getTime();
}

const isWeekly = async ({ groupId, postMeta }: ScheduledMessage): Promise<boolean> =>
  groupId !== undefined && (await decryptPostOptions(postMeta)).repeatWeekly;

/** Stores what has come of a try, and shows it. */
export async function settle(row: ScheduledMessage, outcome: Outcome): Promise<void> {
  const { id } = row;
  // Saving the old row below would otherwise bring back what was cancelled or replaced during the
  // try.
  if (!(await isCurrent(row))) return;
  const { show } = useScheduledMessages.getState();
  if (outcome === "sent" && (await isWeekly(row))) {
    const next = { sendAt: nextWeeklyTime(row.sendAt, timeFor(row)), retryCount: 0 };
    await saveScheduled({ ...row, ...next });
    show(id, next);
  } else if (outcome === "sent") {
    await markScheduledSent(id);
    show(id, { status: "sent" });
    await deleteStagedFiles(await stagedFilesOf(row));
  } else if (outcome === "failed" || outcome === "refused") {
    const retryCount = row.retryCount + (outcome === "refused" ? 1 : 0);
    // With retryCount 2, a refusal makes 3 and ends it.
    const isOver = outcome === "failed" || retryCount >= MAX_ATTEMPTS;
    await (isOver ? markScheduledFailed : incrementScheduledRetry)(id, retryCount);
    show(id, { status: isOver ? "failed" : "pending", retryCount });
  }
}
