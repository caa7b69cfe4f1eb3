/**
 * Which of the sessions with a peer is the current one, the one to write in. Both sides may open
 * one at the same moment, and messages come late and in any order, so a message is read in
 * whatever session it was written in, and only then decides.
 */

export interface CurrentSession {
  /**
   * This side holds on to it, for it opened the session, waits for the answer, and has the greater
   * Orvel ID; or it is about to do so.
   */
  isHeld: boolean;
  /** The relay's time of the peer's latest message that was read in it. */
  readAt: number | null;
}

export type Place =
  /** It goes on as the current one. */
  | "current"
  /** It takes the place of the current one, which is kept for messages still on their way. */
  | "adopted"
  /** It is kept for such messages itself. */
  | "aside";

/** Where the session goes in which a message was read. `sentAt`: the relay's time. */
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

export interface UnreadableMessage {
  sentAt: number;
  opening: "none" | "new" | "used";
  /** Its number was read already, or given up, in the chain that it belongs to. */
  isSpent: boolean;
  current: { readAt: number | null; createdAt: number } | null;
}

export type Verdict =
  /** It can never be read, and says nothing about the session. */
  | "never"
  /** The peer writes in a session that this side doesn't have. */
  | "broken_session"
  /** Left at the relay. */
  | "not_now";

/** More than the clocks of a phone and a relay may differ. */
const CLOCK_MARGIN_MS = 5 * 60_000;

/** What to do about a message that none of the sessions opens. */
export function judgeUnreadable({ sentAt, opening, isSpent, current }: UnreadableMessage): Verdict {
  if (isSpent || opening === "used") return "never";
  if (opening === "new" || !current) return "not_now";
  const isOvertaken = current.readAt !== null && sentAt < current.readAt;
  const isOlder = sentAt < current.createdAt - CLOCK_MARGIN_MS;
  return isOvertaken || isOlder ? "never" : "broken_session";
}
