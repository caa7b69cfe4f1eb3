import type { OpenedMessage } from "@/crypto/envelope";
import { keyMatchesOrvelId, normalizeOrvelId } from "@/crypto/orvelId";
import { guardProfile } from "@/db/local";
import { setContactMailboxRoot } from "@/net/mailboxId";
import { canonicalRelay, relayRefFromOnion } from "@/net/relay";
import { useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";

/**
 * What a stranger says of itself in a sealed envelope. Anyone can name another's identity key and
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

/** To be called once the message could be read. Gives the contact as it is stored then. */
export async function keepIntroduction(
  { from, fc, tofuSigningKeyB64 }: OpenedMessage,
  contact: Contact,
): Promise<Contact> {
  if (!tofuSigningKeyB64) return contact;
  const { addContact, changeContact } = useContacts.getState();
  if (fc) {
    const checkProfile = guardProfile();
    await setContactMailboxRoot(from, fc.root);
    checkProfile();
    await addContact(contact); // changes nothing when there is one
  }
  const known = await changeContact(from, () => ({ signingPublicKeyB64: tofuSigningKeyB64 }));
  return known ?? contact;
}
