import { useGroupCall } from "@/store/groupCall";
import type { CallPeer } from "@/webrtc/callPeer";

/** What this phone has, or tries to have, with each other member of the call. */
export interface Link {
  memberId: string;
  /** "asked": the other one is to make the offer. */
  step: "asked" | "offering" | "answering" | "failed";
  /** Epoch ms. */
  begunAt: number;
  peer: CallPeer | null;
  isConnected: boolean;
  /** The peer knows the other one's description. Candidates wait for that. */
  isReadyForIce: boolean;
  waitingIce: string[];
}

const links = new Map<string, Link>();

export const linkTo = (memberId: string): Link | undefined => links.get(memberId);
export const allLinks = (): Link[] => [...links.values()];

/** One that is replaced or closed counts no more, whatever it still waits for. */
export const isCurrentLink = (link: Link): boolean => links.get(link.memberId) === link;

export function beginLink(memberId: string, step: Link["step"]): Link {
  const earlier = links.get(memberId);
  const link: Link = {
    memberId,
    step,
    begunAt: Date.now(),
    peer: null,
    isConnected: false,
    isReadyForIce: false,
    waitingIce: earlier?.waitingIce ?? [], // can be faster than the offer it belongs to
  };
  links.set(memberId, link);
  earlier?.peer?.cleanup();
  useGroupCall.getState().setParticipantConnected(memberId, false);
  return link;
}

export function closeLink(memberId: string): void {
  const link = links.get(memberId);
  links.delete(memberId);
  link?.peer?.cleanup();
}

export function closeAllLinks(): void {
  for (const { memberId } of allLinks()) closeLink(memberId);
}
