import { hasHiddenPosts, useChannels } from "@/store/channels";

type Channels = ReturnType<typeof useChannels.getState>;

/** The text of a feed without posts; null while nobody knows why there are none. */
export function whyEmpty(channelId: string, channels: Channels): string | null {
  const isThis = (one: { channelId: string }) => one.channelId === channelId;
  const { subscribed, directory, hydrated, feeds, pendingApplications, endings } = channels;
  if (subscribed.some(isThis)) {
    if (hasHiddenPosts(channelId)(channels)) return "channels.postsHidden";
    return feeds[channelId] ? "channels.feedEmpty" : null;
  }
  const ending = endings[channelId];
  if (ending) return ending === "banned" ? "channels.banned" : "channels.deleted";
  if (pendingApplications.some(isThis)) return "channels.applySentDesc";
  if (!hydrated) return null;
  const isPrivate = directory.find(isThis)?.channelType === "approval";
  return isPrivate ? "channels.notFollowedPrivate" : "channels.notFollowed";
}

export const useWhyEmpty = (channelId: string): string | null =>
  useChannels((channels) => whyEmpty(channelId, channels));
