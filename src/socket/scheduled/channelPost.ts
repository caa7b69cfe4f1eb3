/*
 * Takes one due row from its channel to an outcome: it opens the channel, checks the right to
 * post, decrypts, uploads a staged file and publishes. Permanent obstacles return "failed", while
 * errors of a row that still stands are thrown to the caller. Because every await leaves time for
 * a profile switch or a cancellation, both are checked again along the way.
 */
import type { Identity } from "@/crypto/identity";
import { deletePersistedMedia, encryptAndUploadMedia } from "@/crypto/media";
import { DECRYPTION_ERROR, decryptBody } from "@/db/local";
import { openChannelToPost, type ScheduledPost } from "@/store/channels/scheduledPosts";
import { canScheduleChannelPost, decryptChannelPostOptions } from "@/store/scheduledMessages";
import type { ChannelPostMedia } from "@/store/scheduledMessages/posts";
import type { ScheduledMessage } from "@/types/queue";
import { isConnected } from "../relaySocket";
import { isCurrent } from "./isCurrent";
import { MAX_ATTEMPTS, type Outcome } from "./outcome";

/** A scheduled post of a public channel, when it is due. */

/** Fails when it couldn't be sent. */
export async function sendChannelPost(
  row: ScheduledMessage,
  identity: Identity,
  checkProfile: () => void,
): Promise<Outcome> {
  const channel = await openChannelToPost(row.recipientOrvelId);
  checkProfile();
  if (!channel || !canScheduleChannelPost(channel, true)) return "failed";
  const text = await decryptBody(row.encryptedPayload);
  const { media: staged } = await decryptChannelPostOptions(row.postMeta);
  checkProfile();
  // A text that can't be decrypted arrives as this marker, not as an exception, and would
  // otherwise be published as the post.
  if (text === DECRYPTION_ERROR) return "failed";
  if (staged && !isConnected()) return "waits";

  const media = staged
    ? await upload(staged, text.trim() !== "" && row.retryCount + 1 >= MAX_ATTEMPTS)
    : null;
  let isPosted = false;
  try {
    checkProfile();
    const isWanted = () => isCurrent(row);
    if (!(await isWanted())) return "withdrawn";
    // The check goes along, so that publishing can ask again after its own waits.
    await channel.publish({ id: row.id, identity, text, media, isWanted });
    isPosted = true;
    return "sent";
  } catch (error) {
    // A changed profile takes precedence over the original error. After that, an error counts only
    // if the row is still current.
    checkProfile();
    if (await isCurrent(row)) throw error;
    return "withdrawn";
  } finally {
    if (media && !isPosted) await deletePersistedMedia(media.uri); // the next try uploads it anew
  }
}

/** At the last attempt a post with a text goes out without them, if need be. */
async function upload(
  { path, ...media }: ChannelPostMedia,
  canDoWithout: boolean,
): Promise<ScheduledPost["media"]> {
  try {
    return { ...media, uri: await encryptAndUploadMedia(path, media.mime) };
  } catch (error) {
    if (canDoWithout) return null;
    throw error;
  }
}
