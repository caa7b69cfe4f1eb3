/** One outgoing message on its way to one recipient. */
export interface OutboxJob {
  jobId: string;
  msgId: string;
  recipientOrvelId: string;
  recipientPubkeyB64: string;
  /** The plaintext payload as JSON; sealed at rest. Empty where `payloadId` names it. */
  payload: string;
  /** One payload for many recipients is stored once. */
  payloadId?: string;
  kind: "direct" | "group";
  groupId?: string | null;
  createdAt: number;
  attempts: number;
  /** 0: due now. */
  nextAttemptAt: number;
  /** Later ones for the same recipient don't leave before it. */
  holdsOthers: boolean;
  /** Epoch ms: when it was first tried in vain, or waited for one that was. */
  failingSince?: number;
  /** The local message that the job belongs to. */
  bubbleId?: string | null;
  /** That counts as sent already, and leaves once more. */
  isRepeat?: boolean;
}

export interface NewJob
  extends Omit<OutboxJob, "createdAt" | "attempts" | "nextAttemptAt" | "holdsOthers" | "isRepeat"> {
  /** Its place among those that wait. Unset, it comes after all of them: they may begin anew meanwhile. */
  createdAt?: number;
  /** Epoch ms: no attempt before then, and the others don't wait for it. */
  notBefore?: number;
}

/** What is stored in one step with the end of a job. */
export interface JobEnd {
  /** The bubble's new end, epoch ms. */
  expiresAt?: number;
  /** Whether the recipient's closed phone still has to be woken for it. Unset for what wakes nobody. */
  needsWakeUp?: boolean;
}

export interface ScheduledMessage {
  /** Of a message also its bubble's and its envelope's. */
  id: string;
  /** Of a post the group's or the channel's id. */
  recipientOrvelId: string;
  /** A message's ready envelope; a post's text, sealed. */
  encryptedPayload: string;
  sendAt: number;
  createdAt: number;
  status: "pending" | "draft" | "sent" | "failed";
  retryCount: number;
  /** A relay was asked to take the message, and hasn't answered: it may be there. */
  isUnanswered?: boolean;
  groupId?: string;
  /** Sealed: a message's text, or a post's options. */
  postMeta?: string;
  channelId?: string;
}
