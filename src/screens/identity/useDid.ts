import { useEffect, useState } from "react";
import type { Identity } from "@/crypto/identity";
import { getOrCreateDID } from "@/web3/did";

/** Null until it is known. */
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
  return known && known.orvelId === identity?.orvelId ? known.did : null;
}
