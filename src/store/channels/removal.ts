import { evictChannelAvatar } from "@/api/channelAvatars";
import { deleteChannel } from "@/crypto/publicChannelStore";
import { deleteChannelFeed } from "@/db/local";
import { without } from "@/utils/without";
import { useMessages } from "../messages";
import { isDuress } from "../shownData";
import { guardSteps, noteRemoval } from "./guards";
import { setChannelMuted } from "./muting";
import { withdrawNotifications } from "./relay";
import type { ActionsCreator, ChannelEnding, ChannelsStore } from "./state";
import { discardUnposted } from "./unposted";

export interface RemovalActions {
  /** From this phone, with its keys. The relay isn't told. Fails when they can't be deleted. */
  removeChannel(channelId: string): Promise<void>;
}

/** By the owner's will. */
export async function endChannel(
  { getState, setState }: ChannelsStore,
  channelId: string,
  ending: ChannelEnding,
): Promise<void> {
  if (isDuress()) return;
  setState(({ endings }) => ({ endings: { ...endings, [channelId]: ending } }));
  await getState().removeChannel(channelId);
}

export const removalActions: ActionsCreator<RemovalActions> = (set) => ({
  removeChannel: async (channelId) => {
    if (isDuress()) return;
    const step = guardSteps();
    noteRemoval(channelId); // a load under way ends, and stores nothing any more
    await step(deleteChannel(channelId));
    noteRemoval(channelId); // also for whoever has read the list of channels meanwhile
    await step(deleteChannelFeed(channelId).catch(() => {}));
    withdrawNotifications(channelId);
    discardUnposted(channelId);
    await step(evictChannelAvatar(channelId)); // its name tells which channel it was
    set(({ subscribed, feeds, heads, banned, progress, troubles }) => ({
      subscribed: subscribed.filter((channel) => channel.channelId !== channelId),
      feeds: without(feeds, channelId),
      heads: without(heads, channelId),
      banned: without(banned, channelId),
      progress: without(progress, channelId),
      troubles: without(troubles, channelId),
    }));
    await step(setChannelMuted(channelId, false).catch(() => {})); // the settings would go on listing it
    const { clearChat } = useMessages.getState(); // it has a draft at most
    await step(clearChat(channelId, { keepsTimer: false }).catch(() => {}));
  },
});
