import { useGroupCall } from "@/store/groupCall";
import type { CallPeer } from "@/webrtc/callPeer";
import { doubtTurnConfig } from "@/webrtc/turn";

/** Everybody has a connection with everybody: more would be too much for a phone. */
export const MAX_OTHERS = 7;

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
/** With whom there has been a connection in this call, also if they are gone since. */
const met = new Set<string>();

/** A connection takes a few seconds. With credentials that count no more, it doesn't even fail. */
const HOPELESS_AFTER_MS = 10_000;

const isHopeless = ({ peer, isConnected, begunAt }: Link): boolean =>
  peer !== null && !isConnected && Math.abs(Date.now() - begunAt) > HOPELESS_AFTER_MS;

export const linkTo = (memberId: string): Link | undefined => links.get(memberId);
export const allLinks = (): Link[] => [...links.values()];
export const hasMet = (memberId: string): boolean => met.has(memberId);

export function noteConnected(link: Link): void {
  link.isConnected = true;
  met.add(link.memberId);
}

const BEGINS_WITHIN_MS = 20_000;
/** It may still come about. */
export const isRecentLink = (link: Link | undefined): boolean =>
  link !== undefined && Math.abs(Date.now() - link.begunAt) < BEGINS_WITHIN_MS;

/** One that is replaced or closed counts no more, whatever it still waits for. */
export const isCurrentLink = (link: Link): boolean => links.get(link.memberId) === link;

export function beginLink(memberId: string, step: Link["step"]): Link {
  const earlier = links.get(memberId);
  if (earlier && isHopeless(earlier)) doubtTurnConfig();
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
  useGroupCall.getState().setParticipantConnected(memberId, false);
}

/** Who is out of the call, which goes on. Nobody is lost who has left. */
export function dropMember(memberId: string): void {
  useGroupCall.getState().removeParticipant(memberId);
  closeLink(memberId);
}

export function closeAllLinks(): void {
  for (const { memberId } of allLinks()) closeLink(memberId);
  met.clear();
}
