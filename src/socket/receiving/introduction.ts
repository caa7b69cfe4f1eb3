import type { OpenedMessage } from "@/crypto/envelope";
import { keyMatchesOrvelId, normalizeOrvelId } from "@/crypto/orvelId";
import { getRemovedContact } from "@/db/local";
import { canonicalRelay, relayRefFromOnion } from "@/net/relay";
import { findContact, useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import { keepAddress } from "./address";
import type { ReceivedEnvelope } from "./readInSession";

/**
 * What a sender says of itself in a sealed envelope that opens a session. Anyone can name another's identity key and
 * sign with a key of its own, so nothing is stored before a message of it could be read: that
 * takes the secret of the identity key.
 */

/** The contact that the sender says it is; null when that doesn't fit together. */
export function introducedContact({ from, fc }: OpenedMessage): Contact | null {
  const relay = relayRefFromOnion(fc?.relay);
  if (!fc || !keyMatchesOrvelId(fc.ik, from) || (fc.relay !== null && !relay)) return null;
  if (from !== normalizeOrvelId(from)) return null; // a blocked contact would be a new one
  return {
    orvelId: from,
    publicKeyB64: fc.ik,
    name: from,
    verified: false,
    addedAt: Date.now(),
    profile: "personal",
    pending: true,
    relayOnion: canonicalRelay(relay)?.onion ?? null,
  };
}

/**
 * Where its mail goes, as whoever opens a session tells. It holds for a contact also where the message
 * can't be read, as it is signed: the request for a repeat goes there.
 */
export async function keepIntroducedAddress(
  received: ReceivedEnvelope,
  isTogether?: boolean,
): Promise<Contact | null> {
  const { inner, contact } = received;
  const introduced = introducedContact(inner);
  if (!inner.fc || introduced?.publicKeyB64 !== contact.publicKeyB64) return null;
  const { relayOnion } = introduced;
  await keepAddress(received, { relayOnion, mailboxRoot: inner.fc.root }, isTogether);
  return introduced;
}

interface ReadFacts {
  writes: boolean;
  isMember: boolean;
  isLate: boolean;
  /** By the sender, and not by its relay. */
  isSigned: boolean;
  /** With others, while a group may be in use. */
  isTogether?: boolean;
}

/**
 * To be called once a message could be read. Gives the sender's contact as it is stored then: a
 * stranger becomes one, and so does someone who was removed and `writes` again. `isLate`: what a
 * later message has told stays.
 */
export async function keepSender(
  received: ReceivedEnvelope,
  { writes, isMember, isLate, isSigned, isTogether }: ReadFacts,
): Promise<Contact> {
  const { inner: opened, contact } = received;
  const { from, tofuSigningKeyB64 } = opened;
  const known = (await findContact(from)) ?? (await addSender(contact, writes, isMember));
  const proven = isSigned ? (tofuSigningKeyB64 ?? contact.signingPublicKeyB64) : undefined;
  const isProven = !proven || known.provenSigningKeyB64 === proven;
  const told = isLate
    ? null
    : await keepIntroducedAddress({ ...received, contact: known }, isTogether);
  if (!told && !tofuSigningKeyB64 && isProven) return known;
  const changed = await useContacts.getState().changeContact(from, () => ({
    ...(tofuSigningKeyB64 && { signingPublicKeyB64: tofuSigningKeyB64 }),
    ...(proven && { provenSigningKeyB64: proven }),
  }));
  return changed ?? known;
}

/**
 * What the phone of someone removed sends by itself doesn't bring them back. Who is known only from a
 * group (`isMember`) is on no list.
 */
async function addSender(contact: Contact, writes: boolean, isMember: boolean): Promise<Contact> {
  const removed = await getRemovedContact(contact.orvelId);
  if (removed && !writes) return removed;
  const request = removed ?? (isMember ? { ...contact, hidden: true } : contact);
  await useContacts.getState().addContact(request);
  return request;
}
