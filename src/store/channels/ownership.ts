import { cacheLocalAvatar, evictChannelAvatar, hashLocalFile } from "@/api/channelAvatars";
import { deleteChannelAvatar } from "@/api/publicChannels";
import { signAvatarDelete } from "@/crypto/channels";
import { getChannelSigningKey } from "@/crypto/publicChannelStore";
import { toB64 } from "@/utils/encoding";
import { isText } from "@/utils/json";
import { useChannels } from "../channels";
import { useScheduledMessages } from "../scheduledMessages";
import { endChannel } from "./removal";
import { changeEntry, publishRevision } from "./revisions";
import { sendTombstone, uploadAvatar } from "./signedRequests";

/** For the page of a channel. Each fails with what the user is to read. */

/** What still waits for its time, with its pictures. */
const cancelPosts = (channelId: string): Promise<void> =>
  useScheduledMessages.getState().cancelAllTo(channelId);

async function signAvatarHash(
  channelId: string,
  secret: Uint8Array,
  avatarHash: Uint8Array | null,
): Promise<void> {
  const revised = await publishRevision(channelId, secret, (one) => ({ ...one, avatarHash }));
  if (isText(revised)) throw new Error(revised);
  changeEntry(useChannels, channelId, { avatarHash });
}

/** Members take the new picture by the hash in the manifest. */
export async function replaceChannelPhoto(
  channelId: string,
  secret: Uint8Array,
  file: string,
): Promise<void> {
  const avatarHash = await hashLocalFile(file);
  await uploadAvatar(channelId, secret, file);
  await evictChannelAvatar(channelId);
  await cacheLocalAvatar(channelId, file);
  await signAvatarHash(channelId, secret, avatarHash);
}

export async function removeChannelPhoto(channelId: string, secret: Uint8Array): Promise<void> {
  await deleteChannelAvatar(channelId, toB64(signAvatarDelete(channelId, secret)));
  await evictChannelAvatar(channelId);
  await signAvatarHash(channelId, secret, null);
}

export async function deleteChannelForAll(channelId: string, secret: Uint8Array): Promise<void> {
  const { ok, error } = await sendTombstone(channelId, secret);
  if (!ok) throw new Error(error ?? "");
  await cancelPosts(channelId).catch(() => {}); // they can only fail now
  await endChannel(useChannels, channelId, "deleted");
}

/** Of one's own, nobody could change or end it any more: only where the relay doesn't know it. */
export async function dropChannel(channelId: string): Promise<void> {
  await cancelPosts(channelId);
  await useChannels.getState().removeChannel(channelId);
}

/** Never with the key of a channel of one's own. */
export async function leaveChannel(channelId: string): Promise<boolean> {
  if (await getChannelSigningKey(channelId)) return false;
  await dropChannel(channelId);
  return true;
}
