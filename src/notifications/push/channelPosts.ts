/*
 * Shows notifications for new posts in public channels, and takes them away again. Each post
 * passes the checks for mute, master switch and open channel, gets its text, and is shown under an
 * id that sorts by age and ends with the post's id. Showing, trimming and dismissing share one
 * lock, so that they don't work on the same tray at once.
 */
import i18n, { resolveActiveLocale } from "@/i18n";
import { usePreferences } from "@/store/preferences";
import type { FeedPost } from "@/types/feed";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { isDisguiseActive, neutralContent } from "../disguise";
import { bodyOfPost, groupPreviewLabel } from "../previewLabel";
import { MESSAGE_SOUND } from "./channels";
import type { NotificationData } from "./data";
import { dismissWhere } from "./dismissal";
import { E2EE_SUFFIX } from "./messages";
import { idsInOrder, keepNewest } from "./newest";
import { notify } from "./notify";
import { getActiveChatNotificationId } from "./openChat";

export { setChannelMuted } from "@/store/channels/muting";

/** New posts in public channels. */

/** Of all channels. */
const MAX_SHOWN = 10;
/**
 * Both the making of ids and the trimming go by this prefix, so they must use the same one.
 */
const ID_START = "channel post ";

export const isChannelMuted = (channelId: string): boolean =>
  usePreferences.getState().mutedChannels.includes(channelId);

async function contentOf(channelName: string, text: string) {
  // The disguise goes before the preview setting: neither the channel's name nor the post's text
  // may get into the content.
  if (isDisguiseActive()) return neutralContent("message");
  const translate = i18n.getFixedT(await resolveActiveLocale());
  return usePreferences.getState().notifPreview
    ? { title: `Corvane · ${channelName}`, body: groupPreviewLabel(text, translate) + E2EE_SUFFIX }
    : { title: "Corvane", body: translate("channels.newPostGeneric") + E2EE_SUFFIX };
}

/** Never fails. */
export const showChannelPostNotification = (
  channelId: string,
  channelName: string,
  text: string,
  postId = "",
): Promise<void> =>
  inTurn(locks.channelNotifications, async () => {
    // Trimming waits for this, so that the new post is counted among those shown.
    await notify(async () => {
      const { notifMaster, notifSound } = usePreferences.getState();
      const isOpen = getActiveChatNotificationId() === channelId;
      if (!notifMaster || isChannelMuted(channelId) || isOpen) return null;
      const [id] = await idsInOrder(ID_START, 1);
      // `dismissChannelPosts` finds a single post by the space and post id at the end, so nothing
      // may follow them.
      return {
        ...(await contentOf(channelName, text)),
        id: `${id} ${postId}`,
        data: { channelId, isChannel: true } satisfies NotificationData,
        channel: "corvane-messages",
        sound: notifSound ? MESSAGE_SOUND : null,
      };
    });
    await keepNewest(ID_START, MAX_SHOWN, ({ isChannel }) => isChannel === true);
  });

/** Oldest first. Of many, only the newest are shown. */
export function notifyOfChannelPosts(
  channelId: string,
  channelName: string,
  posts: readonly FeedPost[],
): void {
  // Of 25 posts, the first 15 are skipped here, as trimming would remove them at once anyway.
  for (const post of posts.slice(-MAX_SHOWN)) {
    void showChannelPostNotification(channelId, channelName, bodyOfPost(post), post.id);
  }
}

/** Of a channel that is read or left, or of single posts that are gone. */
export const dismissChannelPosts = (channelId: string, postIds?: readonly string[]): void =>
  void inTurn(locks.channelNotifications, () =>
    dismissWhere(
      (data, id) =>
        data.channelId === channelId &&
        (postIds?.some((postId) => id.endsWith(` ${postId}`)) ?? true),
    ),
  );
