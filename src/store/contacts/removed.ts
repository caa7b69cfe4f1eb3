import { changeRemovedContact, getRemovedContact, keepReplacedSigningKey } from "@/db/local";
import type { Contact } from "@/types/contact";

/** What is kept of removed contacts. They are in no list, and known to the engine alone. */

export async function changeRemoved(
  orvelId: string,
  change: (contact: Contact) => Partial<Contact>,
): Promise<void> {
  const removed = await getRemovedContact(orvelId);
  if (!removed) return;
  const { signingPublicKeyB64, relayOnion } = { ...removed, ...change(removed) };
  const isSame =
    signingPublicKeyB64 === removed.signingPublicKeyB64 && relayOnion === removed.relayOnion;
  if (!isSame) await changeRemovedContact(orvelId, { signingPublicKeyB64, relayOnion });
}

/** Someone who is added again still signs with the key that is known, whatever a relay says. */
export async function withKeptKey(contact: Contact): Promise<Contact> {
  const { orvelId, publicKeyB64, signingPublicKeyB64 } = contact;
  const removed = await getRemovedContact(orvelId);
  const kept = removed?.publicKeyB64 === publicKeyB64 ? removed.signingPublicKeyB64 : undefined;
  if (!kept || kept === signingPublicKeyB64) return contact;
  if (!signingPublicKeyB64) return { ...contact, signingPublicKeyB64: kept };
  await keepReplacedSigningKey(orvelId, kept);
  return contact;
}
