import { lookupIdentity } from "@/api/identityDirectory";
import { guardProfile } from "@/db/local";
import { findMember, useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";

/**
 * The key with which a person signs; null where it isn't known. One that a relay names may be false:
 * what it can do is limited by that.
 */
export async function resolveSigningKey(contact: Contact): Promise<string | null> {
  if (contact.signingPublicKeyB64) return contact.signingPublicKeyB64;
  const checkProfile = guardProfile();
  try {
    const { publicKey, signingPublicKey } = await lookupIdentity(contact.orvelId);
    checkProfile();
    if (!signingPublicKey || publicKey !== contact.publicKeyB64) return null;
    const changed = await useContacts
      .getState()
      .changeContact(contact.orvelId, ({ signingPublicKeyB64 }) =>
        signingPublicKeyB64 ? {} : { signingPublicKeyB64: signingPublicKey },
      );
    return changed?.signingPublicKeyB64 ?? signingPublicKey;
  } catch {
    checkProfile();
    return null;
  }
}

/** The owner may be nobody that this phone has heard of. */
export async function signingKeyOf(orvelId: string): Promise<string | null> {
  const checkProfile = guardProfile();
  const contact = await findMember(orvelId).catch(() => null);
  checkProfile();
  return contact && resolveSigningKey(contact);
}
