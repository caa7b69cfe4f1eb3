/*
 * Picks the translation key that explains why a channel shows no posts. The checks run from the
 * most certain to the vaguest, and the first match wins.
 */
import { useChannels } from "@/store/channels";

type Channels = ReturnType<typeof useChannels.getState>;

/** The text of a feed without posts; null while nobody knows why there are none. */
export function whyEmpty(
  channelId: string,
  channels: Channels,
  hasHiddenAuthors: boolean,
): string | null {
  const isThis = (one: { channelId: string }) => one.channelId === channelId;
  const { subscribed, directory, hydrated, pendingApplications, endings } = channels;
  const { feeds, loading, troubles } = channels;
  if (subscribed.some(isThis)) {
    // A feed never loaded is undefined, unlike a loaded empty one, which is an array and truthy.
    const isOpen = feeds[channelId] && !loading.includes(channelId) && !troubles[channelId];
    return isOpen && !hasHiddenAuthors ? "channels.feedEmpty" : null; // else the page says why
  }
  const ending = endings[channelId];
  if (ending) return ending === "banned" ? "channels.banned" : "channels.deleted";
  if (pendingApplications.some(isThis)) return "channels.applySentDesc";
  // Before the store is hydrated, a missing subscription proves nothing.
  if (!hydrated) return null;
  // A channel missing from the directory gets the general text.
  const isPrivate = directory.find(isThis)?.channelType === "approval";
  return isPrivate ? "channels.notFollowedPrivate" : "channels.notFollowed";
}

export const useWhyEmpty = (channelId: string, hasHiddenAuthors: boolean): string | null =>
  useChannels((channels) => whyEmpty(channelId, channels, hasHiddenAuthors));
