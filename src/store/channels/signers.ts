import type { SignerResolver } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { tryFromB64 } from "@/utils/encoding";
import { useContacts } from "../contacts";

/**
 * Whose posts can be read: the user's own and those of contacts, as they are known now. Anybody can
 * ask to be one; that alone must not put their posts into the chain that an owner goes on with.
 */
export function makeSignerResolver(identity: Identity): SignerResolver {
  const { contacts } = useContacts.getState();
  const accepted = contacts.filter(({ pending }) => !pending);
  const keys = new Map(accepted.map((one) => [one.orvelId, one.signingPublicKeyB64]));
  return (orvelId) =>
    orvelId === identity.orvelId ? identity.signingPublicKey : tryFromB64(keys.get(orvelId), 32);
}

/** At a start they may not be there yet. */
export async function knownSigners(identity: Identity): Promise<SignerResolver> {
  const { contacts, hydrate } = useContacts.getState();
  if (contacts.length === 0) await hydrate();
  return makeSignerResolver(identity);
}
