import type { Identity } from "@/crypto/identity";
import type { InnerEnvelope } from "@/crypto/innerEnvelope";
import { enqueueOutboxJob, perProfile } from "@/db/local";
import { findPeer, isAccepted } from "@/store/contacts";
import { CAP_NAMES_RECIPIENT, contactHasCap } from "@/utils/caps";
import { HOUR_MS } from "@/utils/durations";
import { armOutboxScheduler } from "../outbox/flush";
import { unaskedProfile } from "../outbox/jobs";
import type { ReceivedEnvelope } from "./readInSession";

/**
 * Whoever opens a sealed envelope can seal the same signed words for somebody else, who can't read them.
 * Taken for a sign of a lost session, they would cut two friends off from each other.
 */

export const isForSomebodyElse = ({ toKey }: InnerEnvelope, { publicKeyB64 }: Identity): boolean =>
  toKey !== undefined && toKey !== publicKeyB64;

/**
 * For what no session can read: whether it names nobody, though its writer's app does so. A box needs no
 * name, for it opens with the keys of two people alone.
 */
export const mayBeForAnybody = async ({ envelope, inner }: ReceivedEnvelope): Promise<boolean> =>
  envelope.epk !== undefined &&
  inner.toKey === undefined &&
  contactHasCap(await findPeer(inner.from), CAP_NAMES_RECIPIENT); // which may have changed just now

const PAUSE_MS = HOUR_MS;
/** By contact, epoch ms. */
const shownAt = perProfile(() => new Map<string, number>());

/**
 * The contact may really have written that, with an older app whose storage went back to a copy. It can't
 * read our profile then, and asks for another session.
 */
export async function showOurselves({ contact, identity }: ReceivedEnvelope): Promise<void> {
  const { orvelId } = contact;
  const isRecent = Math.abs(Date.now() - (shownAt().get(orvelId) ?? 0)) < PAUSE_MS;
  if (isRecent || !isAccepted(contact)) return;
  await enqueueOutboxJob(unaskedProfile(contact));
  shownAt().set(orvelId, Date.now());
  void armOutboxScheduler(identity);
}
