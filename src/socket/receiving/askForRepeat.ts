import { loadWaitingAnswer, perProfile, saveReceipt } from "@/db/local";
import { parseRecord } from "@/utils/json";
import { armOutboxScheduler } from "../outbox/flush";
import { answerTo } from "../outbox/jobs";
import { repeatUnheard } from "../outbox/repeatMessages";
import { profileAskingFor } from "../profile/ownProfile";
import { parseRepeatRequest } from "../sending/payload";
import { type ReceivedEnvelope, relayTimeOf, repeatRequestId } from "./readInSession";

/**
 * What can't be read is still on its writer's phone. We open a session with our profile, and whoever
 * reads that sends once more what we may have missed.
 */

/** Two phones that never understand each other would ask without end. */
const PAUSE_MS = 60_000;

/** By peer, epoch ms. In the future for a request that waits for its turn. */
const askedAt = perProfile(() => new Map<string, number>());

/**
 * When the peer may be asked again. Every request counts, whatever it is for. `storedAt`: when the last one
 * was made before a restart.
 */
export function nextTurnToAsk(peerId: string, storedAt = 0): number {
  const now = Date.now();
  const lastAt = askedAt().get(peerId) ?? storedAt;
  const isLongAgo = lastAt <= now - PAUSE_MS || lastAt > now + PAUSE_MS; // or of a clock put back
  if (isLongAgo) return now;
  return lastAt > now ? lastAt : lastAt + PAUSE_MS;
}

export const noteAsked = (peerId: string, at: number): void => void askedAt().set(peerId, at);

/** What was written once more has mostly come sooner. A push gives the app little more than that. */
const REPEAT_MS = 5_000;
const MAX_EXPECTED = 512;
/** By nonce of what can't be read, epoch ms: since when it may be on its way once more. */
const expectedSince = perProfile(() => new Map<string, number>());

function expectRepeat({ inner }: ReceivedEnvelope): void {
  const expected = expectedSince();
  expected.set(inner.ratchet.nonceB64, Date.now());
  const [oldest = ""] = expected.keys();
  if (expected.size > MAX_EXPECTED) expected.delete(oldest);
}

/**
 * For what was asked for and comes again, or was written once more before we had it: a relay that still
 * kept the first one may have dropped the second. So the first one stays there until it is clear whether
 * another request is due.
 */
export function isRepeatExpected(received: ReceivedEnvelope, wasRepeated: boolean): boolean {
  const since = expectedSince().get(received.inner.ratchet.nonceB64);
  if (since !== undefined) return Math.abs(Date.now() - since) < REPEAT_MS;
  if (wasRepeated) expectRepeat(received);
  return wasRepeated;
}

/** Null when one waits that is as good. Mail of several days comes in any order. */
async function requestFor({ envelope, inner, contact }: ReceivedEnvelope) {
  const waiting = await loadWaitingAnswer(repeatRequestId(contact.orvelId));
  const before = parseRepeatRequest(parseRecord(waiting ?? "") ?? {});
  const missedSince = relayTimeOf(envelope);
  if (before.missedSince !== undefined && before.missedSince <= missedSince) return null;
  // The peer holds on to an opening that we can't answer, as when it was made for a lost phone.
  return { missedSince, sessionReset: inner.x3dh !== undefined || before.sessionReset };
}

/**
 * The request is stored before the relay may forget the envelope. And it has to, for it may take no
 * other one with the same id.
 */
export async function askForRepeat(
  received: ReceivedEnvelope,
  endsSession: boolean,
): Promise<void> {
  const { envelope, contact, identity } = received;
  const { orvelId: senderId } = contact;
  const turnAt = nextTurnToAsk(senderId);
  const request = await requestFor(received);
  const answer = request && {
    ...answerTo(contact, profileAskingFor(request)),
    jobId: repeatRequestId(senderId),
    kind: "group" as const, // also to those who are no contacts
    ...(turnAt > Date.now() && { notBefore: turnAt }),
  };
  if (endsSession) await repeatUnheard(contact, identity);
  // What somebody writes while blocked isn't missed.
  const missed = contact.blocked ? undefined : { id: envelope.id, sentAt: relayTimeOf(envelope) };
  await saveReceipt({ senderId, missed, endsSession, ...(answer && { answer }) });
  expectRepeat(received);
  if (answer) noteAsked(senderId, turnAt);
  void armOutboxScheduler(identity);
}
