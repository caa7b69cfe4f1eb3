/**
 * What isn't accepted by a relay yet. Each message is stored as a job before its first attempt, and
 * attempted until a relay has it or a day has passed.
 */

export {
  markSendFailedIfNotQueued,
  setJobMessageStatus,
  settleOrphanedPendingOnce,
} from "./outboxBubbles";
export {
  armOutboxScheduler,
  cancelOutboxScheduler,
  enqueueForRetry,
  flushOutbox,
  sendOrQueue,
} from "./outboxFlush";
export {
  directJob,
  isOutboxJobExpired,
  nextOutboxDelayMs,
  OUTBOX_BASE_DELAY_MS,
  OUTBOX_MAX_AGE_MS,
  OUTBOX_MAX_DELAY_MS,
  sendNow,
} from "./outboxJobs";
export { type GroupResend, retryFailedMessage, sendGroupHook } from "./retryMessage";
