/*
 * Ties a feed's loading, live connection and notifications to the screen that shows it. It loads
 * on opening and whenever the app becomes active again.
 */
import { useCallback, useEffect } from "react";
import { useIsSeen, useIsShown } from "@/components/shown";
import { dismissChannelPosts, setActiveChatNotificationId } from "@/notifications/push";
import { appState } from "@/platform/appState";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";

/** Keeps a feed up to date while it is on screen. Gives what loads it anew. */
export function useOpenFeed(channelId: string): () => Promise<void> {
  const identity = useIdentity((s) => s.identity);
  const load = useCallback(async () => {
    if (identity) await useChannels.getState().loadFeed(channelId, identity);
  }, [channelId, identity]);

  useEffect(() => {
    if (!identity) return;
    const loadQuietly = () => void load().catch(() => {}); // what is stored stays on screen
    // Both subscriptions are undone when the channel or identity changes, before the next ones are
    // made.
    const detach = useChannels.getState().attachLive(identity, channelId);
    loadQuietly();
    const stopFollowing = appState.onChange((status) => status === "active" && loadQuietly());
    return () => {
      stopFollowing();
      detach();
    };
  }, [channelId, identity, load]);

  const isShown = useIsShown();
  useEffect(() => {
    // Leaving the screen resets the active id to null, through the cleanup below.
    if (!isShown) return;
    setActiveChatNotificationId(channelId);
    return () => setActiveChatNotificationId(null);
  }, [channelId, isShown]);
  const isSeen = useIsSeen();
  useEffect(() => {
    if (isSeen) dismissChannelPosts(channelId);
  }, [channelId, isSeen]);
  // Unlike loadQuietly, this passes a failure on, so the caller has to handle it.
  return load;
}
