import { perProfile } from "@/db/local";

/** What the relay tells of the owner. It tells all of it again at the beginning of each load. */

const deletions = perProfile(() => new Map<string, Set<number>>());
const bans = perProfile(() => new Map<string, Set<string>>());

function setOf<Value>(sets: Map<string, Set<Value>>, channelId: string): Set<Value> {
  const found = sets.get(channelId) ?? new Set<Value>();
  sets.set(channelId, found);
  return found;
}

/** The numbers of deleted posts. */
export const toldDeletions = (channelId: string): Set<number> => setOf(deletions(), channelId);

export const toldBans = (channelId: string): Set<string> => setOf(bans(), channelId);
