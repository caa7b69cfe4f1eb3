import type { SignerResolver } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import type { Contact } from "@/types/contact";
import { tryFromB64 } from "@/utils/encoding";
import { isAccepted, useContacts } from "../contacts";

/**
 * Whose posts can be read: the user's own and those of contacts, as they are known now. Anybody can
 * ask to be one; that alone must not show their posts. A blocked one is a stranger until then.
 */
function signersAmong(contacts: readonly Contact[], identity: Identity): SignerResolver {
  const accepted = contacts.filter(isAccepted);
  const keys = new Map(accepted.map((one) => [one.orvelId, one.signingPublicKeyB64]));
  return (orvelId) =>
    orvelId === identity.orvelId ? identity.signingPublicKey : tryFromB64(keys.get(orvelId), 32);
}

/** Each post that a relay pushes asks for them. */
let latest:
  | { contacts: readonly Contact[]; identity: Identity; signers: SignerResolver }
  | undefined;

/** At a start the contacts may not be there yet. */
export async function knownSigners(identity: Identity): Promise<SignerResolver> {
  if (useContacts.getState().contacts.length === 0) await useContacts.getState().hydrate();
  const { contacts } = useContacts.getState();
  if (latest?.contacts !== contacts || latest.identity !== identity) {
    latest = { contacts, identity, signers: signersAmong(contacts, identity) };
  }
  return latest.signers;
}

/**
 * Of contacts whose posts can't be checked: the app may have ended, or the relay been silent, when they
 * were added. Gives whether a key has come.
 */
export async function fetchMissingKeys(orvelIds: readonly string[]): Promise<boolean> {
  const keyless = useContacts
    .getState()
    .contacts.filter(
      (one) => isAccepted(one) && !one.signingPublicKeyB64 && orvelIds.includes(one.orvelId),
    );
  const { fillSigningKey, get } = useContacts.getState();
  await Promise.allSettled(keyless.map(fillSigningKey));
  return keyless.some(({ orvelId }) => get(orvelId)?.signingPublicKeyB64);
}
