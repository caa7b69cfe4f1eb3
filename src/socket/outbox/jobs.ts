import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import {
  DECRYPTION_ERROR,
  deletionJobId,
  getMessage,
  MAX_REPEAT_AGE_MS,
  markOutboxAttemptFailed,
  postponeOutboxJob,
  tryForProfile,
} from "@/db/local";
import { hasListedToday } from "@/net/mailboxId";
import { NotReachedError } from "@/net/notReached";
import { inRelayTime } from "@/net/relayClock";
import { findContact, findMember, zeroTrustBlocks } from "@/store/contacts";
import { endOf } from "@/store/messages";
import { isDuress } from "@/store/shownData";
import type { Contact } from "@/types/contact";
import { isViewOnce } from "@/types/markers";
import type { Message } from "@/types/message";
import type { JobEnd, NewJob, OutboxJob } from "@/types/queue";
import { DAY_MS } from "@/utils/durations";
import { hasDesktop } from "../linkedDevices";
import { UNASKED_PROFILE } from "../profile/ownProfile";
import { getSocket, isConnected } from "../relaySocket";
import {
  hasNoSelfCopy,
  isCallSignal,
  isDeletion,
  isProfileUpdate,
  type MessagePayload,
  withExpiry,
} from "../sending/payload";
import { needsWakeUp, type RelayHints } from "../sending/routes";
import { sendSelfCopy } from "../sending/selfCopies";
import { encryptAndDeliver, type Transmission } from "../sending/transmit";
import { planWakeUps, settleWakeUp } from "../sending/wakeUps";
import { endJob } from "./bubbles";

/** One job of the outbox: a payload for one peer, always under the same envelope id. */

const OUTBOX_BASE_DELAY_MS = 2000;
const OUTBOX_MAX_DELAY_MS = 300_000;
export const OUTBOX_MAX_AGE_MS = DAY_MS;
/**
 * For so long the relay is asked for the recipient's mailbox alone, be it only to keep quiet: by name, it
 * learns who writes to whom.
 */
const BY_NAME_AFTER_MS = 3 * 60_000;
/** As long as relays keep mail. */
const REPEAT_MAX_WAIT_MS = 30 * DAY_MS;
/** A profile may ask for what was missed, and is answered for as long. */
const LASTING_MAX_AGE_MS = MAX_REPEAT_AGE_MS;

export const directJob = (
  msgId: string,
  { orvelId, publicKeyB64 }: Pick<Contact, "orvelId" | "publicKeyB64">,
  payload: string,
): NewJob => ({
  jobId: randomUuid(),
  msgId,
  recipientOrvelId: orvelId,
  recipientPubkeyB64: publicKeyB64,
  payload,
  kind: "direct",
  groupId: null,
});

/**
 * What a peer needs to understand us. It leaves before all that is sent once more from now on: a relay may
 * refuse that for long.
 */
export const answerTo = (contact: Contact, payload: string): NewJob => ({
  ...directJob(randomUuid(), contact, payload),
  createdAt: Date.now(),
});

/** Asks the peer to delete a message of ours. The own profile is filled in when it leaves. */
export function deletionFor(contact: Contact, messageId: string): NewJob {
  const payload: MessagePayload = {
    type: "msg_delete",
    text: messageId,
    senderName: "",
    senderColor: "",
    senderStatus: "",
  };
  const job = directJob(randomUuid(), contact, JSON.stringify(payload));
  return { ...job, jobId: deletionJobId(messageId) };
}

/** One for all changes that wait: it is written when it leaves. */
export const unaskedProfile = (contact: Contact): NewJob => ({
  ...directJob(randomUuid(), contact, UNASKED_PROFILE),
  jobId: `profile ${contact.orvelId}`,
});

/** `random` gives numbers from 0 to 1, 1 excluded. */
export function nextOutboxDelayMs(attempts: number, random: () => number = Math.random): number {
  const failures = Number.isFinite(attempts) ? Math.max(0, Math.floor(attempts)) : 0;
  const delay = Math.min(OUTBOX_BASE_DELAY_MS * 2 ** Math.min(failures, 32), OUTBOX_MAX_DELAY_MS);
  return Math.round(delay * (0.5 + 0.5 * random()));
}

export const isOutboxJobExpired = (createdAt: number, now: number): boolean =>
  now - createdAt >= OUTBOX_MAX_AGE_MS;

/** Tells what has changed in a group. A newer one takes the place of one that waits. */
export const steeringJobId = (body: string, groupId: string, recipientOrvelId: string): string =>
  `${body} ${groupId} ${recipientOrvelId}`;

const isSteering = ({ jobId }: OutboxJob): boolean => jobId.startsWith("[group:");

/**
 * Who wrote a message can send it again; nobody does that for a profile, which goes as it is by then,
 * for the deletion of a message, which is gone here, for what counts as sent and leaves once more, or for
 * a change in a group, without which the members would differ for good.
 */
export function isTooLate(job: OutboxJob, now: number): boolean {
  const { createdAt, payload, isRepeat } = job;
  if (isSteering(job)) return false;
  if (isProfileUpdate(payload) || isDeletion(payload)) return now - createdAt >= LASTING_MAX_AGE_MS;
  return isRepeat ? now - createdAt >= REPEAT_MAX_WAIT_MS : isOutboxJobExpired(createdAt, now);
}

export const canSend = (): boolean => isConnected() && !isDuress();

export const canReach = (peerId: string): boolean => canSend() && !zeroTrustBlocks(peerId);

/** A call can't wait. By a clock that was put back, the time has passed as well. */
const mayGoByName = ({ payload, failingSince }: NewJob): boolean =>
  isCallSignal(payload) ||
  (failingSince !== undefined && Math.abs(Date.now() - failingSince) >= BY_NAME_AFTER_MS);

type Manner = Pick<
  Transmission,
  "hints" | "marksOpening" | "isUnasked" | "isRepeat" | "isFromBefore" | "isWanted"
>;

/**
 * Counts the job's failure, and lets the others wait as long; null when they may overtake it. False
 * when that can't be stored.
 */
export async function postpone(
  job: OutboxJob,
  others: readonly OutboxJob[] | null,
): Promise<boolean> {
  const now = Date.now();
  const goesByNameInMs = (job.failingSince ?? now) + BY_NAME_AFTER_MS - now;
  const limitMs = goesByNameInMs > 0 ? goesByNameInMs : Number.POSITIVE_INFINITY;
  const nextAttemptAt = now + Math.min(nextOutboxDelayMs(job.attempts), limitMs);
  const marking = markOutboxAttemptFailed(job.jobId, nextAttemptAt, others !== null);
  const isStored = (await tryForProfile(marking.then(() => true))) ?? false;
  for (const { jobId } of others ?? []) {
    await tryForProfile(postponeOutboxJob(jobId, nextAttemptAt));
  }
  return isStored;
}

/** To a relay. The job stays until somebody ends it, with what this gives. */
async function deliver(job: NewJob, identity: Identity, how: Manner): Promise<JobEnd> {
  const { msgId, recipientOrvelId, payload } = job;
  if (payload === DECRYPTION_ERROR) throw new Error("unreadable_payload");
  const isMember = job.kind === "group";
  const contact = await (isMember ? findMember(recipientOrvelId) : findContact(recipientOrvelId));
  const recipientPublicKeyB64 = contact?.publicKeyB64 ?? job.recipientPubkeyB64;
  const message = { id: msgId, recipientOrvelId, recipientPublicKeyB64, payload };
  // With a new profile, a relay that lets nobody into mailboxes would get the names of all contacts.
  const isForMailbox = how.isUnasked === true && (await hasListedToday(recipientOrvelId));
  const transmission = { ...message, ...how, mayGoByName: !isForMailbox && mayGoByName(job) };
  const route = await encryptAndDeliver(transmission, identity);
  return { needsWakeUp: needsWakeUp(route, payload, how.hints?.wakeHint) };
}

/**
 * What the user has written shows on linked desktops as well. Without one there is no copy, for it would
 * tell the relay who has just written. Doesn't wait for it.
 */
export function copyToOwnDevices(identity: Identity, message: Message, payload: string): void {
  const { id, chatId, type = "direct_msg", expiresAt } = message;
  const socket = getSocket();
  if (!socket || hasNoSelfCopy(type)) return;
  const options = {
    viewOnce: isViewOnce(message),
    ephemeralSeconds: expiresAt ? Math.round((expiresAt - Date.now()) / 1000) : 0,
  };
  void hasDesktop().then((isLinked) => {
    if (isLinked) void sendSelfCopy(socket, identity, chatId, id, payload, options);
  });
}

/** Null for what shows in no chat, and in groups, where nothing disappears. */
export const messageOfJob = async (job: NewJob): Promise<Message | null> =>
  job.kind === "direct" ? getMessage(job.bubbleId ?? job.msgId) : null;

/**
 * `message`: of the job. One that disappears has its whole time at each attempt, until a relay has it.
 * From then on it ends here when it does at the peer.
 */
export async function deliverAndEnd(
  job: NewJob,
  message: Message | null,
  identity: Identity,
  how: Manner,
): Promise<void> {
  const expiresAt = message && endOf(message);
  const payload = expiresAt ? withExpiry(job.payload, inRelayTime(expiresAt)) : job.payload;
  const ttl = expiresAt && { ephemeralTtl: expiresAt - Date.now() };
  const hints = { ...how.hints, ...ttl };
  const end = await deliver({ ...job, payload }, identity, { ...how, hints });
  const isFirst = await endJob(job, "sent", { ...end, ...(expiresAt && { expiresAt }) });
  if (message && isFirst) copyToOwnDevices(identity, { ...message, expiresAt }, payload);
  if (end.needsWakeUp) void planWakeUps(identity, job.recipientOrvelId);
}

/** For what is of no use later. */
export async function sendNow(job: NewJob, identity: Identity, hints: RelayHints): Promise<void> {
  if (!canReach(job.recipientOrvelId)) throw new NotReachedError("offline");
  const { needsWakeUp } = await deliver(job, identity, { hints });
  if (needsWakeUp !== undefined) await settleWakeUp(job.recipientOrvelId, identity, needsWakeUp);
}
