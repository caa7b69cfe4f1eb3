import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { enqueueOutboxJob, getActiveDbSlot, loadDueOutboxJobs, nextOutboxDueAt } from "@/db/local";
import { runForProfile } from "@/runtime/profileWork";
import { useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import type { OutboxJob } from "@/types/queue";
import { inLanes } from "@/utils/inLanes";
import { inTurn } from "@/utils/inTurn";
import { namedTimers } from "@/utils/namedTimers";
import { endJob, setJobMessageStatus, settleOrphanedPendingOnce } from "./outboxBubbles";
import {
  attempt,
  canReach,
  canSend,
  directJob,
  isOutboxJobExpired,
  mustWait,
  type NewJob,
  postpone,
} from "./outboxJobs";
import { silentWakeHintFor } from "./payload";
import { flushOutboxHook } from "./recovery";
import type { RelayHints } from "./routes";
import { NoSessionError } from "./transmit";

/** When the jobs are attempted: at once, at a login, and whenever one is due. */

const MIN_TIMER_MS = 1000;
const MAX_TIMER_MS = 60_000;
/** Peers at once, and messages to one peer at once: a round trip takes most of a second. */
const LANES = 8;

/** Jobs that a direct send has in hand; a flush leaves them to it. */
const inHand = new Set<string>();

/**
 * Stores the job and sends it at once, where that is possible; else it waits for a flush. Fails
 * when the attempt does, or when the job must wait but couldn't be stored.
 */
export async function sendOrQueue(
  job: NewJob,
  identity: Identity,
  hints: RelayHints,
): Promise<"sent" | "queued"> {
  inHand.add(job.jobId);
  const isStored = await enqueueOutboxJob(job).then(
    () => true,
    () => false,
  );
  try {
    if (canReach(identity, job.recipientOrvelId)) {
      await attempt(job, identity, { hints });
      return "sent";
    }
    if (!isStored) throw new Error("message_not_queued");
    void armOutboxScheduler(identity);
    return "queued";
  } catch (error) {
    if (isStored) void armOutboxScheduler(identity);
    else await setJobMessageStatus(job, "failed");
    throw error;
  } finally {
    inHand.delete(job.jobId);
  }
}

/** For what has no bubble: it goes out with the next flush. */
export async function enqueueForRetry(
  identity: Identity,
  contact: Pick<Contact, "orvelId" | "publicKeyB64">,
  payload: string,
): Promise<void> {
  await enqueueOutboxJob(directJob(randomUuid(), contact, payload));
  await armOutboxScheduler(identity);
}

let next: { identity: Identity; pass: Promise<void> } | null = null;

/**
 * Sends what is due. Passes follow one another; calls made while one runs share the next one. Never
 * fails.
 */
export function flushOutbox(identity: Identity): Promise<void> {
  if (next?.identity === identity) return next.pass;
  const pass = inTurn("outbox", async () => {
    next = null;
    if (!canSend()) return;
    await runForProfile(identity.secretKey.slot, () => sendDueJobs(identity)).catch(() => {});
  });
  next = { identity, pass };
  return pass;
}

async function sendDueJobs(identity: Identity): Promise<void> {
  // What is taken in hand from now on is stored after this reading, and so isn't part of it.
  const alreadyInHand = new Set(inHand);
  const now = Date.now();
  const due = (await loadDueOutboxJobs(now)).filter(({ jobId }) => !alreadyInHand.has(jobId));
  void settleOrphanedPendingOnce();
  if (due.length > 0) await loadContactsFirst();

  const byPeer = new Map<string, OutboxJob[]>();
  let hasWaiting = false;
  for (const job of due) {
    const { recipientOrvelId: peerId, createdAt } = job;
    if (isOutboxJobExpired(createdAt, now)) await endJob(job, "failed");
    else if (mustWait(identity, peerId)) hasWaiting = true;
    else byPeer.set(peerId, [...(byPeer.get(peerId) ?? []), job]);
  }
  await inLanes([...byPeer.values()], LANES, (jobs) => sendToPeer(jobs, identity));
  await armTimer(identity, hasWaiting ? now : undefined);
}

/** Peers are judged by what is stored of them. */
async function loadContactsFirst(): Promise<void> {
  const { contacts, hydrate } = useContacts.getState();
  if (contacts.length === 0) await hydrate();
}

/**
 * The first message finds out whether the peer can be reached. Then the others go out side by side,
 * or wait for the next pass.
 */
async function sendToPeer(jobs: readonly OutboxJob[], identity: Identity): Promise<void> {
  const send = async (job: OutboxJob): Promise<void> => {
    if (!canReach(identity, job.recipientOrvelId)) return;
    const hints = { wakeHint: silentWakeHintFor(job.payload) };
    await attempt(job, identity, { hints, marksOpening: true });
  };
  const [first, ...others] = jobs;
  if (!first) return;
  try {
    await send(first);
    await inLanes(others, LANES, (job) => send(job).catch(() => {}));
  } catch (error) {
    if (error instanceof NoSessionError) await Promise.all(others.map(postpone));
  }
}

const timers = namedTimers<"flush">();

/** Sets the one timer for the job that is due next. */
export const armOutboxScheduler = (identity: Identity): Promise<void> => armTimer(identity);

/**
 * Jobs due up to `passedAt` were passed over by a flush. They wait for something else than time, and
 * are looked at again after the longest delay.
 */
async function armTimer(identity: Identity, passedAt?: number): Promise<void> {
  if (identity.secretKey.slot !== getActiveDbSlot()) return;
  timers.clear("flush");
  const dueAt = await nextOutboxDueAt(passedAt).catch(() => null);
  if (dueAt === null && passedAt === undefined) return;
  const delayMs = (dueAt ?? Number.POSITIVE_INFINITY) - Date.now();
  timers.set("flush", Math.min(MAX_TIMER_MS, Math.max(MIN_TIMER_MS, delayMs)), () => {
    if (canSend()) void flushOutbox(identity);
  });
}

export const cancelOutboxScheduler = (): void => timers.clear("flush");

flushOutboxHook.register(flushOutbox);
