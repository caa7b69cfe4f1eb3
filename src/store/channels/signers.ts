import type { SignerResolver } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { sha256 } from "@/crypto/primitives";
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
function signersFor(identity: Identity): Signers {
  const { contacts } = useContacts.getState();
  const accepted = contacts.filter(({ pending }) => !pending);
  const keys = new Map(accepted.map((one) => [one.orvelId, one.signingPublicKeyB64]));
  return {
    keyOf: (orvelId) =>
      orvelId === identity.orvelId ? identity.signingPublicKey : tryFromB64(keys.get(orvelId), 32),
    mark: toB64(sha256(utf8([...keys].map(String).sort().join()))),
  };
}

/** At a start they may not be there yet. */
export async function knownSigners(identity: Identity): Promise<Signers> {
  const { contacts, hydrate } = useContacts.getState();
  if (contacts.length === 0) await hydrate();
  return signersFor(identity);
}
