import { useEffect, useState } from "react";
import { getHomeRelay } from "@/net/homeRelay";
import type { IdentityAddress } from "@/net/inviteLinks";
import { getOwnMailboxRootB64 } from "@/net/mailboxId";
import { useIdentity } from "@/store/identity";
import { isDuress } from "@/store/shownData";

/** What others need to reach a user whose home is no official relay. Both or neither. */
type OwnAddressParts = Required<Pick<IdentityAddress, "relay" | "mailboxRootB64">>;

const OFFICIAL: OwnAddressParts = { relay: null, mailboxRootB64: null };

/** The decoy has no relay of its own, and must not give away the real one. */
const homeRelay = () => (isDuress() ? null : getHomeRelay());

export async function ownAddressParts(): Promise<OwnAddressParts> {
  const relay = homeRelay();
  return relay ? { relay, mailboxRootB64: await getOwnMailboxRootB64() } : OFFICIAL;
}

/** Ready at once on the official relay. */
export function useOwnAddressParts(): OwnAddressParts & { ready: boolean } {
  const [parts, setParts] = useState(() => ({ ...OFFICIAL, ready: homeRelay() === null }));
  useEffect(() => {
    let mounted = true;
    const show = (ready: boolean, read?: OwnAddressParts) =>
      mounted && setParts((before) => ({ ...before, ...read, ready }));
    ownAddressParts().then(
      (read) => show(true, read),
      () => show(false),
    );
    return () => {
      mounted = false;
    };
  }, []);
  return parts;
}

/** The user's own link in the form that `encode` gives it; empty until it is known. */
export function useOwnLink(encode: (address: IdentityAddress) => string): string {
  const identity = useIdentity((s) => s.identity);
  const { ready, relay, mailboxRootB64 } = useOwnAddressParts();
  if (!identity || !ready) return "";
  const { orvelId, publicKeyB64 } = identity;
  return encode({ orvelId, publicKeyB64, relay, mailboxRootB64 });
}
