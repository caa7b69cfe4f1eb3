import { getChannelSigningKey } from "@/crypto/publicChannelStore";
import { goneFrom, progressOf } from "./feeds";
import { channelRelay } from "./relay";
import { sendDeletion } from "./signedRequests";
import type { ChannelsStore } from "./state";
import { toldBans, toldDeletions } from "./told";

/**
 * After a load by the owner, in which the relay has told all deletions and bans that it has: it may have
 * lost some. They are said again, or newcomers would see what was taken away.
 */
export async function repeatForOwner(store: ChannelsStore, channelId: string): Promise<void> {
  const { subscribed, banned, banMember } = store.getState();
  if (!subscribed.some((one) => one.channelId === channelId && one.owned)) return;
  const [deletions, bans] = [toldDeletions(channelId), toldBans(channelId)];
  const gone = goneFrom(store, channelId);
  const lostDeletions = progressOf(store, channelId).deleted.filter(
    ({ id, seqNum }) => !gone.has(id) && !deletions.has(seqNum),
  );
  const lostBans = (banned[channelId] ?? []).filter((member) => !bans.has(member));
  let isSameLogin = true; // after another one a number may belong to another post
  const stopFollowing = channelRelay().onLogin(() => {
    isSameLogin = false;
  });
  try {
    const secret = lostDeletions.length > 0 && (await getChannelSigningKey(channelId));
    for (const { seqNum } of lostDeletions) {
      if (!secret || !isSameLogin) break;
      await sendDeletion(channelId, seqNum, secret);
      deletions.add(seqNum);
    }
  } finally {
    stopFollowing();
  }
  for (const member of lostBans) await banMember(channelId, member);
}
