/**
 * What isn't accepted by a relay yet. Each message is stored as a job before its first attempt, and
 * attempted until a relay has it or a day has passed.
 */

export {
  isLost,
  markSendFailedIfNotQueued,
  resumeSending,
  settleOrphanedPendingOnce,
} from "./outbox/bubbles";
export {
  armOutboxScheduler,
  cancelOutboxScheduler,
  enqueueForRetry,
  flushOutbox,
  sendSoon,
  storeAndSend,
} from "./outbox/flush";
export {
  copyToOwnDevices,
  directJob,
  isOutboxJobExpired,
  nextOutboxDelayMs,
  OUTBOX_MAX_AGE_MS,
  sendNow,
} from "./outbox/jobs";
export {
  type GroupResend,
  repeatInGroups,
  retryFailedMessage,
  sendGroupHook,
  sendInterrupted,
  sendWaitingInGroup,
} from "./outbox/retryMessage";
