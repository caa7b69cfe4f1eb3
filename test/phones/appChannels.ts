import { getChannelCapability, getChannelSigningKey } from "@/crypto/publicChannelStore";
import { useChannels } from "@/store/channels";
import { deleteChannelForAll } from "@/store/channels/ownership";
import { useIdentity } from "@/store/identity";
import { buildInviteLink, parseInviteLink } from "@/utils/channelInvite";

// What tests can call in a phone about public channels; a part of `app.ts`.

export * as channelAvatars from "@/api/channelAvatars";
export { CHANNEL_SYNC_TASK } from "@/notifications/channelSync";

function ownIdentity() {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  return identity;
}

export const joinChannel = (link: string) =>
  useChannels.getState().joinViaInvite(link, ownIdentity());

export const postToChannel = (channelId: string, text: string, draftId?: string) =>
  useChannels.getState().sendPost(channelId, text, ownIdentity(), null, null, draftId);

export const loadFeed = (channelId: string) =>
  useChannels.getState().loadFeed(channelId, ownIdentity());

/** As the feed screen when it opens. Gives what closes it. */
export async function openFeed(channelId: string): Promise<() => void> {
  const close = useChannels.getState().attachLive(ownIdentity(), channelId);
  await loadFeed(channelId);
  return close;
}

export const checkApprovals = () => useChannels.getState().checkApprovals(ownIdentity());

/** What a channel's feed shows, oldest first. */
export const feedTexts = (channelId: string): string[] =>
  (useChannels.getState().feeds[channelId] ?? []).map(({ body }) => body);

/** The link of a channel that was private, and has been opened. */
export async function openedInvite(link: string): Promise<string> {
  const invite = parseInviteLink(link);
  if (!invite) throw new Error("no invite");
  const capability = await getChannelCapability(invite.channelId);
  return buildInviteLink({ ...invite, capability, approvalGated: false });
}

/** As the page where an owner deletes a channel for everybody. */
export async function deleteOwnChannel(channelId: string): Promise<void> {
  const secret = await getChannelSigningKey(channelId);
  if (!secret) throw new Error("not the owner");
  await deleteChannelForAll(channelId, secret);
}
