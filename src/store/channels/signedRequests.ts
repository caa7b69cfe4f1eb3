import { uploadAvatarBlob } from "@/api/channelAvatars";
import { setChannelAvatar } from "@/api/publicChannels";
import { signAvatarSet, signDelete, signTombstone } from "@/crypto/channels";
import { toB64 } from "@/utils/encoding";
import { guardSteps } from "./guards";
import { channelRelay } from "./relay";

/** What an owner asks of the relay, with the channel's key. */

/** Makes a local file the channel's picture there. */
export async function uploadAvatar(
  channelId: string,
  secret: Uint8Array,
  file: string,
): Promise<void> {
  const step = guardSteps();
  const blobId = await step(uploadAvatarBlob(file));
  const signature = signAvatarSet(channelId, blobId, secret);
  await step(setChannelAvatar(channelId, blobId, toB64(signature)));
}

/** Ends the channel for everybody. */
export async function sendTombstone(channelId: string, secret: Uint8Array) {
  await channelRelay().reach(); // what is signed has the time at which it leaves
  const ts = Date.now();
  const signature = signTombstone(channelId, ts, secret);
  return channelRelay().pubchannelTombstone(channelId, ts, toB64(signature));
}

/** Takes the post with that number away from everybody. */
export const sendDeletion = (channelId: string, seqNum: number, secret: Uint8Array) =>
  channelRelay().pubchannelDelete(channelId, seqNum, toB64(signDelete(channelId, seqNum, secret)));
