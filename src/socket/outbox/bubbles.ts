import type { Identity } from "@/crypto/identity";
import {
  activeSince,
  advanceMessageDelivery,
  countOutboxJobsForBubble,
  endOutboxJob,
  findOrphanedPendingMessages,
  isInChat,
  perProfile,
  tryForProfile,
} from "@/db/local";
import { hook } from "@/runtime/hook";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { rememberShownData } from "@/store/shownData";
import type { DeliveryStatus } from "@/types/message";
import type { JobEnd, OutboxJob } from "@/types/queue";

/** What the bubbles in the chats show of their jobs. */

const ORPHANED_PENDING_MIN_AGE_MS = 600_000;

type BubbleJob = Pick<
  OutboxJob,
  "jobId" | "msgId" | "recipientOrvelId" | "kind" | "groupId" | "bubbleId"
>;

function bubbleOf(job: BubbleJob): { id: string; chatId: string } | null {
  const id = job.bubbleId ?? (job.kind === "direct" ? job.msgId : null);
  const chatId = job.kind === "group" && job.groupId ? job.groupId : job.recipientOrvelId;
  return id ? { id, chatId } : null;
}

/** For a job that isn't stored. */
export async function setJobMessageStatus(job: BubbleJob, status: DeliveryStatus): Promise<void> {
  const bubble = bubbleOf(job);
  if (!bubble) return;
  try {
    if (status === "sent" && (await countOutboxJobsForBubble(bubble.id)) > 0) return;
    await useMessages.getState().updateDelivery(bubble.chatId, bubble.id, status);
  } catch {} // the next start sees to it
}

/**
 * Deletes the job, if it is stored, and shows how it ended. Where that fails it runs once more. Gives
 * whether its message has left for the first time.
 */
export async function endJob(
  job: BubbleJob,
  status: "sent" | "failed",
  end: JobEnd = {},
): Promise<boolean> {
  const bubble = bubbleOf(job);
  const isStillShown = rememberShownData();
  const stored = await tryForProfile(endOutboxJob(job, bubble?.id ?? null, status, end));
  if (!stored) return false;
  if (bubble && isStillShown()) {
    const { showDelivery, showExpiry } = useMessages.getState();
    if (end.expiresAt) showExpiry(bubble.chatId, bubble.id, end.expiresAt);
    if (stored.isTold) showDelivery(bubble.chatId, bubble.id, status);
  }
  return stored.isFirst;
}

/**
 * Of a message whose attempt has failed: it doesn't go out by itself later, and nobody has deleted it
 * meanwhile. Where the outbox can't be read, it is lost unless it `wasStored` there: who is told of a failure
 * writes it once more, and it would arrive twice.
 */
export async function isLost(messageId: string, wasStored: boolean): Promise<boolean> {
  try {
    if ((await countOutboxJobsForBubble(messageId)) > 0) return false;
    return !wasStored || (await isInChat(messageId));
  } catch {
    return !wasStored;
  }
}

/**
 * For a screen whose send has failed: what is queued still goes out. Gives whether it is lost. A bubble
 * of which that isn't known stays as it is until the next start.
 */
export async function markSendFailedIfNotQueued(
  chatId: string,
  bubbleId: string,
): Promise<boolean> {
  const isStillShown = rememberShownData();
  if (!(await isLost(bubbleId, true))) return false;
  if (isStillShown()) {
    await useMessages
      .getState()
      .updateDelivery(chatId, bubbleId, "failed")
      .catch(() => {});
  }
  return true;
}

/** Registered by the outbox. False for a message that can't have been interrupted. */
export const resumeSending = hook<(identity: Identity, messageId: string) => Promise<boolean>>(
  async () => false,
);

/** For which time as the active profile it was made last. */
const settlement = perProfile(() => ({ since: 0 }));

/**
 * Fails messages that still wait although nothing is left that would send them: those from before
 * this start or this switch to the profile, and old ones. Once after each. One whose sending was
 * interrupted is sent instead.
 */
export async function settleOrphanedPendingOnce(): Promise<void> {
  const own = settlement();
  const since = activeSince();
  if (own.since === since) return;
  own.since = since;
  const before = Math.max(since, Date.now() - ORPHANED_PENDING_MIN_AGE_MS);
  const orphans = await findOrphanedPendingMessages(before).catch((error) => {
    own.since = 0;
    throw error;
  });
  const { identity } = useIdentity.getState();
  for (const { id, chatId } of orphans) {
    if (identity && (await resumeSending(identity, id))) continue;
    const { byChat, updateDelivery } = useMessages.getState();
    const fail = byChat[chatId]
      ? updateDelivery(chatId, id, "failed")
      : advanceMessageDelivery(id, "failed");
    await tryForProfile(fail);
  }
}
