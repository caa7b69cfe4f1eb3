import { randomUuid } from "@/crypto/uuid";
import { perProfile, saveReceipt } from "@/db/local";
import { armOutboxScheduler } from "../outbox/flush";
import { directJob } from "../outbox/jobs";
import { repeatUnheard } from "../outbox/repeatMessages";
import { PROFILE_ASKING_FOR_RESET, PROFILE_FOR_LATER } from "../profile/ownProfile";
import type { ReceivedEnvelope } from "./readInSession";

/**
 * What can't be read is still on its writer's phone. We open a session with our profile, and whoever
 * reads that sends once more what we may have missed.
 */

/** Two phones that never understand each other would ask without end. */
const PAUSE_MS = 60_000;

/** By peer, epoch ms. */
const askedAt = perProfile(() => new Map<string, number>());

/**
 * The note that the envelope is of no use and the request are stored in one step: then the relay may
 * forget it, and has to, for it may take no other one with the same id.
 */
export async function askForRepeat(
  { inner, contact, identity }: ReceivedEnvelope,
  endsSession: boolean,
): Promise<void> {
  const { orvelId: senderId } = contact;
  const lastAt = askedAt().get(senderId) ?? 0;
  const isFirst = Math.abs(Date.now() - lastAt) >= PAUSE_MS;
  // The peer holds on to an opening that we can't answer, as when it was made for a lost phone.
  const payload = inner.x3dh ? PROFILE_ASKING_FOR_RESET : PROFILE_FOR_LATER;
  const answer = {
    ...directJob(randomUuid(), contact, payload),
    jobId: `ask ${senderId}`, // one for all that come together
    kind: "group" as const, // also to those who are no contacts
    ...(!isFirst && { notBefore: lastAt + PAUSE_MS }),
  };
  if (endsSession) await repeatUnheard(contact, identity);
  const nonce = inner.ratchet.nonceB64;
  await saveReceipt({ senderId, envelopeId: nonce, endsSession, answer });
  if (isFirst) askedAt().set(senderId, Date.now());
  void armOutboxScheduler(identity);
}
