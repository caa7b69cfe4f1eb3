import type { Identity } from "@/crypto/identity";
import {
  countRepeats,
  deletionJobId,
  enqueueTogether,
  forSentMessages,
  loadHearing,
  loadTakenBackOf,
  MAX_REPEAT_AGE_MS,
  noteUnheard,
  renewRequests,
  restartJobsTo,
  type SentSince,
} from "@/db/local";
import { inOwnTime } from "@/net/relayClock";
import { findPeer } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import type { NewJob } from "@/types/queue";
import { DAY_MS } from "@/utils/durations";
import { CLOCK_MARGIN_MS } from "../sessions/rules";
import { armOutboxScheduler } from "./flush";
import { deletionFor, directJob, OUTBOX_MAX_AGE_MS } from "./jobs";
import { payloadOfSent, repeatInGroups } from "./retryMessage";

/**
 * What a peer may have missed goes out once more. The ids are the same, so nothing shows twice. The
 * caller holds the peer's session, so that nothing leaves before it is done; from then on nothing can
 * keep that back.
 */

/** For messages that were written in a session that the peer may have lost. */
export async function repeatMessages(
  contact: Contact,
  identity: Identity,
  since: number,
): Promise<void> {
  await noteUnheard(contact.orvelId, since);
  await repeatSince(contact, identity, since);
}

/** For a session that ends here because the peer has lost it: what it missed comes before what waits. */
export async function repeatUnheard(contact: Contact, identity: Identity): Promise<void> {
  const { unheardSince, heardAt } = await loadHearing(contact.orvelId);
  await repeatMessages(contact, identity, unheardSince ?? heardAt);
}

/**
 * For texts that a relay has lost: since when they are missing, by chat and in relay time. In other chats only
 * the last ones may be, which nothing names yet. All since then may be thousands, and hold up what is new.
 */
export function repeatMissing(
  contact: Contact,
  identity: Identity,
  missedIn: Readonly<Record<string, number>>,
): Promise<void> {
  const chats = Object.entries(missedIn).map(([id, since]) => [id, inOwnTime(since)] as const);
  let first = Number.POSITIVE_INFINITY; // a peer may name more than a call takes arguments
  for (const [, since] of chats) first = Math.min(first, since);
  const leftIn = Object.fromEntries(chats.map(([id, since]) => [id, since - CLOCK_MARGIN_MS]));
  return repeatSince(contact, identity, Math.max(first, Date.now() - DAY_MS), leftIn);
}

/** Also for messages that went to where the peer's mail was until now. */
export async function repeatSince(
  contact: Contact,
  identity: Identity,
  since: number,
  leftIn?: SentSince["leftIn"],
): Promise<void> {
  const { orvelId } = contact;
  const isBlocked = (await findPeer(orvelId))?.blocked;
  const from = { written: Date.now() - MAX_REPEAT_AGE_MS, left: since - CLOCK_MARGIN_MS, leftIn };
  const restart = () => restartJobsTo(orvelId, Date.now() - OUTBOX_MAX_AGE_MS);
  const createdAt = await restart();
  const repeat = async (messages: readonly Message[]) => {
    const jobs: NewJob[] = [];
    for (const message of messages) {
      const payload = await payloadOfSent(message);
      if (payload !== null) jobs.push({ ...directJob(message.id, contact, payload), createdAt });
    }
    await enqueueTogether(jobs);
  };
  if (!leftIn) await renewRequests(orvelId, since); // who asks for lost texts has lost nothing else
  if (!isBlocked) await forSentMessages(orvelId, orvelId, from, repeat);
  await repeatDeletions(contact, leftIn ? (leftIn[orvelId] ?? from.left) : from.written);
  await repeatInGroups(identity, orvelId, from, createdAt);
  await restart(); // once more: somebody may have looked meanwhile for what waits
  void armOutboxScheduler(identity);
}

/**
 * Whoever has lost a session may have another phone, with a backup from before the deletion: then all of them
 * count, however long ago they were read.
 */
async function repeatDeletions(contact: Contact, since: number): Promise<void> {
  const ids = await loadTakenBackOf(contact.orvelId, since);
  await enqueueTogether(ids.map((id) => deletionFor(contact, id)));
  await countRepeats(contact.orvelId, ids.map(deletionJobId));
}
