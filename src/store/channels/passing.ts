import type { FeedProgress, PassedRows } from "@/types/feed";
import { DAY_MS } from "@/utils/durations";

/** What can't be read isn't loaded again and again: loads pass over what an earlier one has looked at. */

/** A relay may have held something back the first time. */
const LOOK_AGAIN_MS = DAY_MS;

export const headOf = ({ head }: FeedProgress): number => head?.seqNum ?? -1;

/** Until the chain goes on, or somebody else is known. */
export function passedRows(progress: FeedProgress, signers: string): PassedRows | null {
  const { passed } = progress;
  if (passed?.head !== headOf(progress) || passed.signers !== signers) return null;
  return Math.abs(Date.now() - passed.since) < LOOK_AGAIN_MS ? passed : null;
}

export interface Load {
  /** Rows up to there were passed over. */
  start: number;
  lastRow: number;
  /** See `Ingested`. */
  lastInPlace: number;
  /** After the head. */
  hasGap: boolean;
  /** The head that a stranger's post follows; null for none. */
  strangerAfter: number | null;
}

/**
 * What the next load passes over. After one that has come to the end that is only what strangers
 * have written, and what others have built on it: the rest may be the relay's mistake.
 */
export function rowsToPass(
  load: Load,
  head: number,
  isCut: boolean,
): Pick<PassedRows, "lastRow" | "isSure" | "isFollowedByStranger"> | null {
  const isFollowedByStranger = load.strangerAfter === head;
  if (!isCut && !isFollowedByStranger) return null;
  const isSure = !load.hasGap && load.lastInPlace > (isCut ? Math.max(load.start, head) : head);
  const lastRow = isSure ? load.lastInPlace : isCut ? load.lastRow : head;
  return { lastRow, isSure, isFollowedByStranger };
}
