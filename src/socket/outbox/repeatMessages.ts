import type { Identity } from "@/crypto/identity";
import {
  enqueueTogether,
  forSentMessages,
  noteUnheard,
  perProfile,
  restartJobsTo,
} from "@/db/local";
import { findPeer } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import { DAY_MS } from "@/utils/durations";
import { CLOCK_MARGIN_MS } from "../sessions/rules";
import { armOutboxScheduler } from "./flush";
import { directJob } from "./jobs";
import { payloadOfSent, repeatInGroups } from "./retryMessage";

/**
 * What a peer may have missed goes out once more. The ids are the same, so nothing shows twice. The
 * caller holds the peer's session, so that nothing leaves before it is done; from then on nothing can
 * keep that back.
 */

/** Relays keep mail for as long. */
const MAX_AGE_MS = 30 * DAY_MS;

/** Far more than anybody has new phones. Each costs us as much as the peer was sent in a month. */
const MAX_MOVES_A_DAY = 10;

/** For messages that were written in a session that the peer may have lost. */
export async function repeatMessages(
  contact: Contact,
  identity: Identity,
  since: number,
): Promise<void> {
  await noteUnheard(contact.orvelId, since);
  await repeatSince(contact, identity, since);
}

/** When each peer has moved, epoch ms. */
const moves = perProfile(() => new Map<string, number[]>());

/** For messages that went to where the peer's mail was until now. */
export async function repeatAfterMove(
  contact: Contact,
  identity: Identity,
  since: number,
): Promise<void> {
  const now = Date.now();
  const lately = (moves().get(contact.orvelId) ?? []).filter((at) => at > now - DAY_MS);
  const last = lately.at(-1) ?? 0;
  const isCredible = lately.length < MAX_MOVES_A_DAY;
  moves().set(contact.orvelId, [...lately.slice(1 - MAX_MOVES_A_DAY), now]);
  await repeatSince(contact, identity, isCredible ? since : Math.max(since, last));
}

async function repeatSince(contact: Contact, identity: Identity, since: number): Promise<void> {
  const { orvelId } = contact;
  if ((await findPeer(orvelId))?.blocked) return;
  const now = Date.now();
  const from = Math.max(since - CLOCK_MARGIN_MS, now - MAX_AGE_MS);
  const createdAt = now - 1; // before what waits already, and before what is written meanwhile
  await restartJobsTo(orvelId, now);
  await forSentMessages(orvelId, orvelId, from, (messages) =>
    enqueueTogether(
      messages.flatMap((message) => {
        const payload = payloadOfSent(message);
        return payload === null ? [] : [{ ...directJob(message.id, contact, payload), createdAt }];
      }),
    ),
  );
  await repeatInGroups(identity, orvelId, from, createdAt);
  void armOutboxScheduler(identity);
}
