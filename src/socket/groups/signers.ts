import type { Identity } from "@/crypto/identity";
import { guardProfile } from "@/db/local";
import { findMember, useContacts } from "@/store/contacts";
import { isRefusal, lookupContact } from "@/store/contacts/directory";
import type { Contact } from "@/types/contact";

export interface Sender {
  orvelId: string;
  /** Null where it isn't known. */
  signingKeyB64: string | null;
}

/**
 * The key with which a person signs; null where it isn't known. One that a relay names may be false:
 * what it can do is limited by that. Fails without an answer: what was signed is read again later.
 */
export async function resolveSigningKey(contact: Contact): Promise<string | null> {
  if (contact.signingPublicKeyB64) return contact.signingPublicKeyB64;
  const checkProfile = guardProfile();
  try {
    const { publicKey, signingPublicKey } = await lookupContact(contact);
    checkProfile();
    if (!signingPublicKey || publicKey !== contact.publicKeyB64) return null;
    const changed = await useContacts
      .getState()
      .changeContact(contact.orvelId, ({ signingPublicKeyB64 }) =>
        signingPublicKeyB64 ? {} : { signingPublicKeyB64: signingPublicKey },
      );
    return changed?.signingPublicKeyB64 ?? signingPublicKey;
  } catch (error) {
    checkProfile();
    if (isRefusal(error)) return null;
    throw error;
  }
}

/** The owner may be nobody that this phone has heard of, or its own user. */
export async function signingKeyOf(identity: Identity, orvelId: string): Promise<string | null> {
  if (orvelId === identity.orvelId) return identity.signingPublicKeyB64;
  const checkProfile = guardProfile();
  const contact = await findMember(orvelId).catch(() => null);
  checkProfile();
  return contact && resolveSigningKey(contact);
}
