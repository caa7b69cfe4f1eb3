import { sealChannelPost } from "@/crypto/channels";
import {
  getChannelCapability,
  getChannelCEK,
  getChannelDeliveryToken,
  getChannelSigningKey,
} from "@/crypto/publicChannelStore";
import { dismissChannelPosts } from "@/notifications/push";
import { strangersIn, useChannels } from "@/store/channels";
import { deleteChannelForAll, replaceChannelPhoto } from "@/store/channels/ownership";
import { channelRelay } from "@/store/channels/relay";
import { useIdentity } from "@/store/identity";
import type { ChannelPost } from "@/types/channel";
import { buildInviteLink, parseInviteLink } from "@/utils/channelInvite";
import { fromB64, toB64 } from "@/utils/encoding";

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
  dismissChannelPosts(channelId);
  await loadFeed(channelId);
  return close;
}

export const checkApprovals = () => useChannels.getState().checkApprovals(ownIdentity());

/** What a channel's feed shows, oldest first. */
export const feedTexts = (channelId: string): string[] =>
  (useChannels.getState().feeds[channelId] ?? []).map(({ body }) => body);

/** Its posts, and whether each is marked as one that the relay has lost. */
export const feedPosts = (channelId: string) => {
  const { feeds, progress } = useChannels.getState();
  const lost = new Set(progress[channelId]?.lost);
  return (feeds[channelId] ?? []).map((post) => ({ ...post, isLost: lost.has(post.id) }));
};

export const hiddenAuthors = (channelId: string): readonly string[] =>
  strangersIn(channelId)(useChannels.getState());

/** As a tap on each of the own posts that the relay has lost. */
export async function sendLostAgain(channelId: string): Promise<void> {
  const identity = ownIdentity();
  const isOwn = ({ from, isLost }: { from: string; isLost: boolean }) =>
    isLost && from === identity.orvelId;
  for (const { isLost, ...post } of feedPosts(channelId).filter(isOwn)) {
    await useChannels.getState().sendAgain(channelId, post, identity);
  }
}

/** What a modified app can post: in any name, with any number, on top of anything. */
export async function forgePost(channelId: string, forged: Partial<ChannelPost>): Promise<void> {
  const { orvelId, signingSecretKey } = ownIdentity();
  const cek = await getChannelCEK(channelId);
  const token = await getChannelDeliveryToken(channelId);
  if (!cek || !token) return;
  const { head } = useChannels.getState().progress[channelId] ?? {};
  const none = new Uint8Array(32);
  const post = {
    from: orvelId,
    body: "forged",
    ts: Date.now(),
    seqNum: (head?.seqNum ?? -1) + 1,
    prevHash: head ? fromB64(head.postHashB64) : none,
    ttlMs: 0,
    attachmentsHash: none,
    ...forged,
  };
  const sealed = sealChannelPost(channelId, post, signingSecretKey, cek);
  const wire = { ciphertext: sealed.ciphertextB64, nonce: sealed.nonceB64 };
  await channelRelay().pubchannelPost(channelId, wire, token);
}

/** Rows that nobody can open, all at once. It needs no more than the channel's link. */
export async function postRubbish(
  channelId: string,
  rowCount: number,
  rowBytes: number,
): Promise<void> {
  const token = await getChannelDeliveryToken(channelId);
  if (!token) return;
  const wire = { ciphertext: toB64(new Uint8Array(rowBytes)), nonce: toB64(new Uint8Array(24)) };
  const post = () => channelRelay().pubchannelPost(channelId, wire, token);
  await Promise.all(Array.from({ length: rowCount }, post));
}

/** The link of a channel that was private, and has been opened. */
export async function openedInvite(link: string): Promise<string> {
  const invite = parseInviteLink(link);
  if (!invite) throw new Error("no invite");
  const capability = await getChannelCapability(invite.channelId);
  return buildInviteLink({ ...invite, capability, approvalGated: false });
}

async function ownerKey(channelId: string): Promise<Uint8Array> {
  const secret = await getChannelSigningKey(channelId);
  if (!secret) throw new Error("not the owner");
  return secret;
}

/** As the page where an owner deletes a channel for everybody. */
export const deleteOwnChannel = async (channelId: string): Promise<void> =>
  deleteChannelForAll(channelId, await ownerKey(channelId));

/** As the same page, with a picture that has been cut. */
export const changeChannelPhoto = async (channelId: string, file: string): Promise<void> =>
  replaceChannelPhoto(channelId, await ownerKey(channelId), file);
