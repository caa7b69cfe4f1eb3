/*
 * Gives the DID of an identity at once by deriving it from the key, and the stored one as soon as
 * that has been read or made.
 */
import { useEffect, useState } from "react";
import type { Identity } from "@/crypto/identity";
import { deriveDIDFromPublicKey, getOrCreateDID } from "@/web3/did";

export function useDid(identity: Identity | null): string | null {
  const [known, setKnown] = useState<{ orvelId: string; did: string } | null>(null);
  useEffect(() => {
    if (!identity) return;
    const { orvelId, signingPublicKey } = identity;
    getOrCreateDID(orvelId, signingPublicKey).then(
      ({ did }) => setKnown({ orvelId, did }),
      () => {}, // it is optional
    );
  }, [identity]);
  if (!identity) return null;
  // After a change of identity the state still holds the former DID; comparing the ids keeps it
  // from being returned.
  if (known?.orvelId === identity.orvelId) return known.did;
  return deriveDIDFromPublicKey(identity.signingPublicKey); // the same, before it has been read
}
