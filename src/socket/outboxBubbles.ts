import {
  advanceMessageDelivery,
  countOutboxJobsForBubble,
  deleteOutboxJob,
  findOrphanedPendingMessages,
  getActiveDbSlot,
} from "@/db/local";
import { useMessages } from "@/store/messages";
import type { DeliveryStatus } from "@/types/message";
import type { OutboxJob } from "@/types/queue";
import { inTurn } from "@/utils/inTurn";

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

/** A message with several recipients is sent once no other job for it is left. */
export async function setJobMessageStatus(job: BubbleJob, status: DeliveryStatus): Promise<void> {
  const bubble = bubbleOf(job);
  if (!bubble) return;
  try {
    if (status === "sent" && (await countOutboxJobsForBubble(bubble.id, job.jobId)) > 0) return;
    await useMessages.getState().updateDelivery(bubble.chatId, bubble.id, status);
  } catch {} // the next job or the next start sees to it
}

/**
 * Shows how the job ended, and then deletes it: cut off in between, it runs once more, and the
 * bubble never waits for a job that is gone. Jobs of one bubble end one after another.
 */
export const endJob = (job: BubbleJob, status: "sent" | "failed"): Promise<void> =>
  inTurn(`bubble ${job.bubbleId ?? job.msgId}`, async () => {
    await setJobMessageStatus(job, status);
    await deleteOutboxJob(job.jobId).catch(() => {});
  });

/** For a screen whose send has failed: what is queued still goes out. */
export async function markSendFailedIfNotQueued(chatId: string, bubbleId: string): Promise<void> {
  const jobs = await countOutboxJobsForBubble(bubbleId).catch(() => 0);
  if (jobs > 0) return;
  await useMessages
    .getState()
    .updateDelivery(chatId, bubbleId, "failed")
    .catch(() => {});
}

/** Profiles whose orphans this process has settled. */
const settled = new Set<string>();

/** Fails old messages that still wait although nothing is left that would send them. */
export async function settleOrphanedPendingOnce(): Promise<void> {
  const slot = getActiveDbSlot();
  if (settled.has(slot)) return;
  settled.add(slot);
  const before = Date.now() - ORPHANED_PENDING_MIN_AGE_MS;
  const orphans = await findOrphanedPendingMessages(before).catch(() => []);
  for (const { id, chatId } of orphans) {
    const { byChat, updateDelivery } = useMessages.getState();
    const fail = byChat[chatId]
      ? updateDelivery(chatId, id, "failed")
      : advanceMessageDelivery(id, "failed");
    await fail.catch(() => {});
  }
}
