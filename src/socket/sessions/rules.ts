/**
 * Which of the sessions with a peer is the current one, the one to write in. Both sides may open
 * one at the same moment, and messages come late and in any order, so a message is read in
 * whatever session it was written in, and only then decides.
 */

/** The greater Orvel ID's opening wins when both open a session at once. */
export const amInitiatorFor = (ownId: string, peerId: string): boolean => ownId > peerId;

interface CurrentSession {
  /**
   * This side holds on to it, for it opened the session, waits for the answer, and has the greater
   * Orvel ID.
   */
  isHeld: boolean;
  /** When the relay got the peer's latest message that was read in it. */
  readAt: number | null;
}

export type Place =
  /** It goes on as the current one. */
  | "current"
  /** It takes the place of the current one, which is kept for messages still on their way. */
  | "adopted"
  /** It is kept for such messages itself. */
  | "aside";

/** Where the session goes in which a message was read. `sentAt`: when the relay got it. */
export function placeSession(
  isCurrent: boolean,
  current: CurrentSession | null,
  sentAt: number,
): Place {
  if (isCurrent) return "current";
  if (!current) return "adopted";
  const isLatest = current.readAt === null || sentAt >= current.readAt;
  return isLatest && !current.isHeld ? "adopted" : "aside";
}

/** More than the clocks of a phone and a relay may differ. */
export const CLOCK_MARGIN_MS = 5 * 60_000;

/**
 * For a message that no session opens. True: it is from before the current one, and was written once
 * more when that began. False: the peer writes in a session that this side doesn't have.
 */
export function isFromBefore(
  sentAt: number,
  { readAt, createdAt }: { readAt: number | null; createdAt: number },
): boolean {
  const isOvertaken = readAt !== null && sentAt < readAt;
  return isOvertaken || sentAt < createdAt - CLOCK_MARGIN_MS;
}
