import { needRoomFor, PayloadTooLargeError } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import {
  activeSince,
  DECRYPTION_ERROR,
  enqueueOutboxJob,
  guardProfile,
  hurryFailingJobs,
  isJobWaiting,
  loadDueOutboxJobs,
  loadJobPayload,
  loadOutboxJobsBefore,
  nextOutboxDueAt,
  perProfile,
  tryForProfile,
} from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { foreignHostOf } from "@/net/homeRelay";
import { NotReachedError } from "@/net/notReached";
import { namedTimers } from "@/platform/time/namedTimers";
import {
  findContact,
  findPeer,
  UnreachableMemberError,
  useContacts,
  zeroTrustBlocks,
} from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import type { NewJob, OutboxJob } from "@/types/queue";
import { inLanes } from "@/utils/inLanes";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { onMailboxLogin } from "../mailboxSocket";
import { isUnaskedProfile, noteProfileSent, withCurrentProfile } from "../profile/ownProfile";
import { isConnected } from "../relaySocket";
import { isDeletion, isReadReceipt, silentWakeHintFor } from "../sending/payload";
import { RefusedError, type RelayHints } from "../sending/routes";
import { awaitWay, NoSessionError, NotWantedError } from "../sending/transmit";
import { endJob, setJobMessageStatus, settleOrphanedPendingOnce } from "./bubbles";
import {
  canReach,
  canSend,
  deliverAndEnd,
  directJob,
  isTooLate,
  messageOfJob,
  postpone,
} from "./jobs";

/** When the jobs are attempted: at once, at a login, and whenever one is due. */

const MIN_TIMER_MS = 1000;
const MAX_TIMER_MS = 60_000;
/** Peers that a flush sends to at once: a round trip takes most of a second. */
const LANES = 8;

/** A refusal comes sooner. Who hasn't answered by then won't answer the next message either. */
const REFUSAL_LIMIT_MS = 5000;
/**
 * So often, and for so long, a message may be refused before later ones overtake it. Each new one tries
 * the old ones as well, so that the attempts alone are soon used up.
 */
const HOLDING_REFUSALS = 3;
const HOLDING_MS = 15_000;
/** A longer payload may need more time than a relay is given for its answer, and never get through. */
const LONG_PAYLOAD = 200_000;

/** A job whose sender waits for the outcome. */
interface AwaitedJob {
  hints: RelayHints;
  hasLeft?: true;
  /** Of the last attempt. */
  error?: unknown;
}

/**
 * By job id. The outcome stands here and isn't the answer of one pass, for a job may leave with a pass
 * that has begun while it was being stored. A flush leaves these jobs to the passes.
 */
const awaited = new Map<string, AwaitedJob>();

/**
 * Stores the job, or has `storeWithBubble` do it. Then a pass to its peer takes it along, if one is
 * possible; else it waits for a flush. Fails when the attempt does, when the bubble can't be stored,
 * or when the job must wait but couldn't be stored.
 */
export async function storeAndSend(
  job: NewJob,
  identity: Identity,
  hints: RelayHints,
  storeWithBubble?: () => Promise<void>,
): Promise<"sent" | "queued"> {
  const own: AwaitedJob = { hints };
  awaited.set(job.jobId, own);
  try {
    await storeWithBubble?.();
    const isStored = storeWithBubble !== undefined || (await isQueued(job));
    return await sendWithNextPass(job, identity, own, isStored);
  } finally {
    awaited.delete(job.jobId);
  }
}

const isQueued = (job: NewJob): Promise<boolean> =>
  enqueueOutboxJob(job).then(
    () => true,
    () => false,
  );

async function sendWithNextPass(
  job: NewJob,
  identity: Identity,
  own: AwaitedJob,
  isStored: boolean,
): Promise<"sent" | "queued"> {
  const checkProfile = guardProfile(identity.secretKey.slot);
  let failure: unknown;
  try {
    needRoomFor(job.payload);
    if (!own.hasLeft) await joinNextPass(job.recipientOrvelId, identity, checkProfile);
    if (!isStored) await sendUnstored(job, identity, own);
  } catch (error) {
    checkProfile();
    if (error instanceof PayloadTooLargeError) await endJob(job, "failed");
    else if (!isStored) await setJobMessageStatus(job, "failed");
    failure = error;
  }
  if (own.hasLeft) return "sent";
  void armOutboxScheduler(identity);
  failure = own.error ?? failure;
  if (failure) throw failure;
  return "queued";
}

async function sendUnstored(job: NewJob, identity: Identity, own: AwaitedJob): Promise<void> {
  const { recipientOrvelId: peerId } = job;
  if (!canReach(peerId)) throw new Error("message_not_queued");
  await inTurn(locks.outboxTo(peerId), async () => {
    await deliverAndEnd(job, await messageOfJob(job), identity, { hints: own.hints });
  });
  own.hasLeft = true;
}

/** By peer: the pass that hasn't begun. */
const nextPasses = perProfile(() => new Map<string, Promise<void>>());

/**
 * Sends what waits for the peer, new messages after the old ones: one leaves when the relay has the
 * one before. All that are written before a pass begins share it, so that a relay that hangs is
 * waited for once. Fails when something has to wait on.
 */
function joinNextPass(peerId: string, identity: Identity, checkProfile: () => void): Promise<void> {
  const passes = nextPasses();
  const begin = async () => {
    passes.delete(peerId);
    checkProfile();
    if (!canReach(peerId)) return;
    const now = Date.now();
    const jobs: OutboxJob[] = [];
    for (const job of (await tryForProfile(loadOutboxJobsBefore(peerId, now))) ?? []) {
      // What is overtaken has failed, and doesn't leave by itself any more.
      if (isTooLate(job, now)) await endJob(job, "failed");
      else jobs.push(job);
    }
    await runPass(jobs, identity, checkProfile);
  };
  const pass = passes.get(peerId) ?? inTurn(locks.outboxTo(peerId), begin);
  passes.set(peerId, pass);
  return pass;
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

/** By relay, see `locks.outboxFor`. */
const next = new Map<string, { identity: Identity; pass: Promise<void> }>();

/**
 * Sends what is due. Ends without what goes to other relays, which may let us wait as long as they
 * like. Never fails.
 */
export const flushOutbox = (identity: Identity): Promise<void> => flushTo("", identity);

/** Passes to one relay follow one another; calls made while one runs share the next one. */
function flushTo(relay: string, identity: Identity): Promise<void> {
  const planned = next.get(relay);
  if (planned?.identity === identity) return planned.pass;
  const pass = inTurn(locks.outboxFor(relay), async () => {
    next.delete(relay);
    if (!canSend()) return;
    const send = (checkProfile: () => void) => sendDueJobs(relay, identity, checkProfile);
    await runForProfile(identity.secretKey.slot, send).catch(() => {});
  });
  next.set(relay, { identity, pass });
  return pass;
}

async function sendDueJobs(
  relay: string,
  identity: Identity,
  checkProfile: () => void,
): Promise<void> {
  // What is awaited from now on is stored after this reading, and so isn't part of it.
  const alreadyAwaited = new Set(awaited.keys());
  const now = Date.now();
  const due = (await loadDueOutboxJobs(now)).filter(({ jobId }) => !alreadyAwaited.has(jobId));
  void settleOrphanedPendingOnce().catch(() => {});
  if (due.length > 0) await loadContactsFirst();
  checkProfile();

  const byPeer = new Map<string, OutboxJob[]>();
  const otherRelays = new Set<string>();
  let hasWaiting = false;
  for (const job of due) {
    const { recipientOrvelId: peerId } = job;
    const peer = await findPeer(peerId);
    const relayOfPeer = peer ? foreignHostOf(peer) : "";
    if (relayOfPeer !== relay) otherRelays.add(relayOfPeer);
    else if (isTooLate(job, now) || (await isForNobody(job))) {
      await endJob(job, "failed");
    } else if (zeroTrustBlocks(peerId)) hasWaiting = true;
    else byPeer.set(peerId, [...(byPeer.get(peerId) ?? []), job]);
  }
  if (relay === "") for (const other of otherRelays) void flushTo(other, identity);
  await inLanes([...byPeer], LANES, ([peerId, jobs]) =>
    inTurn(locks.outboxTo(peerId), () => runPass(jobs, identity, checkProfile)).catch(checkProfile),
  );
  await armTimer(identity, hasWaiting || otherRelays.size > 0 ? now : undefined);
}

/**
 * The user has removed the contact, and the chat with it: only what was deleted for everyone before is still
 * to go there, too. Members of a group need not be contacts.
 */
const isForNobody = async ({ kind, payload, recipientOrvelId }: OutboxJob): Promise<boolean> =>
  kind === "direct" && !isDeletion(payload) && (await findContact(recipientOrvelId)) === null;

/** A text whose recipient was blocked while it was being stored. */
const isForBlocked = async (message: Message | null): Promise<boolean> =>
  message !== null && (await findContact(message.chatId))?.blocked === true;

/** It has waited, and since then the user has blocked its recipient, or tells nobody any more. */
async function isUnwantedReceipt(payload: string, recipientId: string): Promise<boolean> {
  if (!isReadReceipt(payload)) return false;
  const { hydrated, readReceipts } = usePreferences.getState();
  return (hydrated && !readReceipts) || (await findContact(recipientId))?.blocked === true;
}

/** True when the user has changed their mind since it was written. */
async function endIfUnwanted(job: OutboxJob, message: Message | null): Promise<boolean> {
  const isBlocked = await isForBlocked(message);
  if (!isBlocked && !(await isUnwantedReceipt(job.payload, job.recipientOrvelId))) return false;
  await endJob(job, "failed");
  const own = awaited.get(job.jobId);
  if (own && isBlocked) own.error = new Error("contact_blocked");
  return true;
}

/** True when another attempt would fail in the same way. */
async function endIfHopeless(job: OutboxJob, error: unknown): Promise<boolean> {
  const isTooLarge = error instanceof PayloadTooLargeError;
  if (!isTooLarge && !(error instanceof UnreachableMemberError)) return false;
  await endJob(job, isTooLarge ? "failed" : "sent"); // to all who can be reached
  return true;
}

/** Peers are judged by what is stored of them. */
async function loadContactsFirst(): Promise<void> {
  const { contacts, hydrate } = useContacts.getState();
  if (contacts.length === 0) await hydrate();
}

/** Others might get through all the same. They don't where no relay is reached, or no session opened. */
function failsAlone(payload: string, error: unknown): boolean {
  if (error instanceof RefusedError || payload === DECRYPTION_ERROR) return true;
  if (isUnaskedProfile(payload)) return true; // it may wait for the mailbox as long as it likes
  const hasLeft = !(error instanceof NotReachedError || error instanceof NoSessionError);
  return hasLeft && payload.length > LONG_PAYLOAD;
}

/** By job: how often it has failed alone, and since when. */
const refusals = new Map<string, { count: number; since: number }>();

/** Also after a restart, if it was so before. */
function mayBeOvertaken({ jobId, holdsOthers }: OutboxJob, refusedAt: number): boolean {
  const { count, since } = refusals.get(jobId) ?? { count: 0, since: refusedAt };
  refusals.set(jobId, { count: count + 1, since });
  return !holdsOthers || (count >= HOLDING_REFUSALS && refusedAt - since >= HOLDING_MS);
}

/**
 * One after another: the relay's time of arrival is what orders them at the peer. The rest waits
 * with a message that fails, but is not held up by one that is refused again and again. Fails when
 * some have to wait.
 */
async function runPass(
  jobs: readonly OutboxJob[],
  identity: Identity,
  checkProfile: () => void,
): Promise<void> {
  for (const [at, job] of jobs.entries()) {
    if (!canReach(job.recipientOrvelId)) return;
    // The time of a message that disappears begins after it. A failure comes again with the delivery.
    await awaitWay(job.recipientOrvelId, identity).catch(() => {});
    checkProfile();
    const message = await messageOfJob(job);
    const payload = await loadJobPayload(job);
    if (payload === null) continue; // has left since it was read, or was taken back
    if (await endIfUnwanted({ ...job, payload }, message)) continue;
    const own = awaited.get(job.jobId);
    const begunAt = Date.now();
    try {
      await deliverAsOfNow({ ...job, payload }, message, identity, own?.hints);
      refusals.delete(job.jobId);
      if (own) own.hasLeft = true;
    } catch (error) {
      checkProfile();
      if (error instanceof NotWantedError) continue; // taken back, or it begins anew
      if (own) own.error = error;
      if (await endIfHopeless(job, error)) continue;
      const holdsOthers = !(failsAlone(payload, error) && mayBeOvertaken(job, begunAt));
      const isPutOff = await postpone(job, holdsOthers ? jobs.slice(at + 1) : null);
      if (!isPutOff) notPutOffAtMs = performance.now();
      if (holdsOthers || Date.now() - begunAt > REFUSAL_LIMIT_MS) throw error;
    }
  }
}

/** What has waited leaves with the profile of today. */
async function deliverAsOfNow(
  job: OutboxJob,
  message: Message | null,
  identity: Identity,
  hints?: RelayHints,
): Promise<void> {
  const isWanted = () => isJobWaiting(job);
  if (hints) return deliverAndEnd(job, message, identity, { hints, isWanted });
  const payload = await withCurrentProfile(job.payload, job.recipientOrvelId);
  const how = {
    hints: { wakeHint: silentWakeHintFor(payload) },
    marksOpening: true,
    isUnasked: isUnaskedProfile(job.payload),
    isRepeat: job.isRepeat,
    isFromBefore: job.createdAt < activeSince(),
    isWanted,
  };
  await deliverAndEnd({ ...job, payload }, message, identity, how);
  await tryForProfile(noteProfileSent(payload, job.recipientOrvelId));
}

const timers = namedTimers<"flush">();
/** Epoch ms. When that has passed, the timer stands still with the app in the background. */
let timerAt = 0;
/**
 * By `performance.now`: when a failure couldn't be stored, as on a full disk. The job is still due, and
 * each attempt may use up a prekey of the peer.
 */
let notPutOffAtMs = Number.NEGATIVE_INFINITY;

/** Sets the one timer for the job that is due next. Never fails: another profile has its own. */
export const armOutboxScheduler = (identity: Identity): Promise<void> => armTimer(identity);

/**
 * Jobs due up to `passedAt` were passed over by a flush. They wait for something else than time, and
 * are looked at again after the longest delay, unless somebody has set the timer for them meanwhile.
 */
const armTimer = (identity: Identity, passedAt?: number): Promise<void> =>
  runForProfile(identity.secretKey.slot, async () => {
    const dueAt = await tryForProfile(nextOutboxDueAt(passedAt));
    if (dueAt === null && passedAt === undefined) return;
    const now = Date.now();
    const dueInMs = (dueAt ?? Number.POSITIVE_INFINITY) - now;
    const canPutOff = performance.now() - notPutOffAtMs >= MAX_TIMER_MS;
    const shortestMs = canPutOff ? MIN_TIMER_MS : MAX_TIMER_MS;
    const delayMs = Math.min(MAX_TIMER_MS, Math.max(shortestMs, dueInMs));
    if (timers.isSet("flush") && now < timerAt && timerAt <= now + delayMs) return;
    timerAt = now + delayMs;
    timers.set("flush", delayMs, () => {
      if (canSend()) void flushOutbox(identity);
    });
  }).catch(() => {});

/** What has just been stored. Doesn't wait for the network. */
export function sendSoon(identity: Identity): void {
  if (isConnected()) void flushOutbox(identity);
  else void armOutboxScheduler(identity);
}

export const cancelOutboxScheduler = (): void => timers.clear("flush");

/** For longer, a relay that lets mailboxes in but takes no mail isn't asked again at each login. */
const HURRIED_FOR_MS = 60_000;

/** What has waited for it leaves at once; in the background no timer would come. */
onMailboxLogin(() => {
  const { identity } = useIdentity.getState();
  if (!identity) return;
  void runForProfile(identity.secretKey.slot, async () => {
    await hurryFailingJobs(Date.now() - HURRIED_FOR_MS);
    void flushOutbox(identity);
  }).catch(() => {});
});
