import { useEffect, useState } from "react";
import { useIsShown } from "@/components/shown";
import { getHomeRelay } from "@/net/homeRelay";
import type { IdentityAddress } from "@/net/inviteLinks";
import { getOwnMailboxRootB64 } from "@/net/mailboxId";
import { sameRelay } from "@/net/relay";
import { useIdentity } from "@/store/identity";
import { isDuress } from "@/store/shownData";

/** What others need to reach a user whose home is no official relay. Both or neither. */
type OwnAddressParts = Required<Pick<IdentityAddress, "relay" | "mailboxRootB64">>;

const OFFICIAL: OwnAddressParts = { relay: null, mailboxRootB64: null };

/** The decoy has no relay of its own, and must not give away the real one. */
const homeRelay = () => (isDuress() ? null : getHomeRelay());

export async function ownAddressParts(relay = homeRelay()): Promise<OwnAddressParts> {
  return relay ? { relay, mailboxRootB64: await getOwnMailboxRootB64() } : OFFICIAL;
}

/**
 * Ready at once on the official relay. A tab stays where it is while its user moves to another relay, or
 * opens another profile: its link must not name the one of before.
 */
export function useOwnAddressParts(): OwnAddressParts & { ready: boolean } {
  useIsShown(); // drawn anew when it comes back
  const orvelId = useIdentity((s) => s.identity?.orvelId);
  const relay = homeRelay();
  const [read, setRead] = useState({ parts: OFFICIAL, orvelId });
  useEffect(() => {
    let isWanted = true;
    ownAddressParts(relay).then(
      (parts) => isWanted && setRead({ parts, orvelId }),
      () => {}, // there is no link then
    );
    return () => {
      isWanted = false;
    };
  }, [relay, orvelId]);
  const isOfNow = sameRelay(read.parts.relay, relay) && (!relay || read.orvelId === orvelId);
  return isOfNow ? { ...read.parts, ready: true } : { ...OFFICIAL, ready: false };
}

/** The user's own link in the form that `encode` gives it; empty until it is known. */
export function useOwnLink(encode: (address: IdentityAddress) => string): string {
  const identity = useIdentity((s) => s.identity);
  const { ready, relay, mailboxRootB64 } = useOwnAddressParts();
  if (!identity || !ready) return "";
  const { orvelId, publicKeyB64 } = identity;
  return encode({ orvelId, publicKeyB64, relay, mailboxRootB64 });
}
