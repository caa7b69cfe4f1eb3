import type { Contact } from "@/types/contact";
import type { FeedPost } from "@/types/feed";

export interface ChannelMember {
  orvelId: string;
  name: string;
  isOwn: boolean;
}

/** Whoever has posted, as far as this phone knows: nobody is asked. The user comes first. */
export function membersOf(
  feed: readonly FeedPost[],
  banned: readonly string[],
  contacts: readonly Contact[],
  ownId: string | undefined,
): ChannelMember[] {
  const names = new Map(contacts.map(({ orvelId, name }) => [orvelId, name]));
  const authors = new Set(feed.map(({ from }) => from));
  for (const orvelId of banned) authors.delete(orvelId);
  return [...authors]
    .map((orvelId) => ({
      orvelId,
      name: names.get(orvelId) ?? orvelId,
      isOwn: orvelId === ownId,
    }))
    .sort((a, b) => Number(b.isOwn) - Number(a.isOwn) || a.name.localeCompare(b.name));
}
