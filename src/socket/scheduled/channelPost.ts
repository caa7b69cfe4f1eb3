import type { Identity } from "@/crypto/identity";
import { deletePersistedMedia, encryptAndUploadMedia } from "@/crypto/media";
import { DECRYPTION_ERROR, decryptBody } from "@/db/local";
import { hook } from "@/runtime/hook";
import { canScheduleChannelPost, decryptChannelPostOptions } from "@/store/scheduledMessages";
import type { ChannelPostMedia, PostableChannel } from "@/store/scheduledMessages/posts";
import type { ScheduledMessage } from "@/types/queue";
import { isConnected } from "../relaySocket";
import { isCurrent } from "./isCurrent";
import type { Outcome } from "./outcome";

/** A scheduled post of a public channel, when it is due. */

interface ChannelPost {
  /** The same when it is sent again. */
  id: string;
  identity: Identity;
  text: string;
  media: (Omit<ChannelPostMedia, "path"> & { uri: string }) | null;
}

interface OpenChannel extends PostableChannel {
  /** Fails unless the relay has the post. */
  publish(post: ChannelPost): Promise<void>;
}

/** Registered by the channels. Null: the user doesn't follow it. Fails while they can't be loaded. */
export const openChannel = hook<(channelId: string) => Promise<OpenChannel | null>>(
  async () => null,
);

/** Fails when it couldn't be sent. */
export async function sendChannelPost(
  row: ScheduledMessage,
  identity: Identity,
  checkProfile: () => void,
): Promise<Outcome> {
  const channel = await openChannel(row.recipientOrvelId);
  checkProfile();
  if (!channel || !canScheduleChannelPost(channel, true)) return "failed";
  const text = await decryptBody(row.encryptedPayload);
  const { media: staged } = await decryptChannelPostOptions(row.postMeta);
  checkProfile();
  if (text === DECRYPTION_ERROR) return "failed";
  if (staged && !isConnected()) return "waits";

  const media = staged ? await upload(staged, text.trim() !== "") : null;
  let isPosted = false;
  try {
    checkProfile();
    if (!(await isCurrent(row))) return "withdrawn";
    await channel.publish({ id: row.id, identity, text, media });
    isPosted = true;
    return "sent";
  } finally {
    if (media && !isPosted) await deletePersistedMedia(media.uri); // the next try uploads it anew
  }
}

/** A post with a text goes out without them, if need be. */
async function upload(
  { path, ...media }: ChannelPostMedia,
  canDoWithout: boolean,
): Promise<ChannelPost["media"]> {
  try {
    return { ...media, uri: await encryptAndUploadMedia(path, media.mime) };
  } catch (error) {
    if (canDoWithout) return null;
    throw error;
  }
}
