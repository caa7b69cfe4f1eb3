import type { SignerResolver } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { sha256 } from "@/crypto/primitives";
import type { Contact } from "@/types/contact";
import { toB64, tryFromB64, utf8 } from "@/utils/encoding";
import { useContacts } from "../contacts";

export interface Signers {
  keyOf: SignerResolver;
  /** Another one as soon as somebody else is known. */
  mark: string;
}

/**
 * Whose posts can be read: the user's own and those of contacts, as they are known now. Anybody can
 * ask to be one; that alone must not put their posts into the chain that an owner goes on with.
 */
function signersAmong(contacts: readonly Contact[], identity: Identity): Signers {
  const accepted = contacts.filter(({ pending }) => !pending);
  const keys = new Map(accepted.map((one) => [one.orvelId, one.signingPublicKeyB64]));
  return {
    keyOf: (orvelId) =>
      orvelId === identity.orvelId ? identity.signingPublicKey : tryFromB64(keys.get(orvelId), 32),
    mark: toB64(sha256(utf8([...keys].map(String).sort().join()))),
  };
}

/** Each post that a relay pushes asks for them. */
let latest: { contacts: readonly Contact[]; identity: Identity; signers: Signers } | undefined;

/** At a start the contacts may not be there yet. */
export async function knownSigners(identity: Identity): Promise<Signers> {
  if (useContacts.getState().contacts.length === 0) await useContacts.getState().hydrate();
  const { contacts } = useContacts.getState();
  if (latest?.contacts !== contacts || latest.identity !== identity) {
    latest = { contacts, identity, signers: signersAmong(contacts, identity) };
  }
  return latest.signers;
}
