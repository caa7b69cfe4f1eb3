import type { Identity } from "@/crypto/identity";
import type { ChannelPostMedia } from "@/types/feed";
import { useChannels } from "../channels";

export interface ScheduledPost {
  /** The same when it is sent again. */
  id: string;
  identity: Identity;
  text: string;
  media: { kind: string; uri: string } | null;
  /** It may be cancelled while the channel is still being read. */
  isWanted(): Promise<boolean>;
}

/**
 * For posts whose time has come. Null: the user isn't in the channel. Fails while the channels can't
 * be read.
 */
export async function openChannelToPost(channelId: string) {
  const { hydrated, hydrateSubscribed } = useChannels.getState();
  if (!hydrated) await hydrateSubscribed();
  const { subscribed, sendPost } = useChannels.getState();
  const channel = subscribed.find((one) => one.channelId === channelId);
  if (!channel) return null;
  return {
    ...channel,
    /** Fails unless the relay has the post. */
    publish: async ({ id, identity, text, media, isWanted }: ScheduledPost): Promise<void> => {
      // Another kind is left out when the post is written.
      const checked = media as ChannelPostMedia | null;
      const result = await sendPost(channelId, text, identity, null, checked, id, isWanted);
      if (!result.ok) throw new Error(result.error ?? "refused");
    },
  };
}
