import type { Identity } from "@/crypto/identity";
import { deletePersistedMedia, encryptAndUploadMedia, UploadUnansweredError } from "@/crypto/media";
import { uuidOf } from "@/crypto/uuid";
import { DECRYPTION_ERROR, decryptBody, getGroup } from "@/db/local";
import { toDataUri } from "@/platform/files/avatarData";
import {
  canScheduleGroupPost,
  decryptPostOptions,
  type GroupPostOptions,
} from "@/store/scheduledMessages";
import type { ScheduledMessage } from "@/types/queue";
import { attachmentMarker, buildGroupPostBody, pollBody } from "../bodyMarkers";
import { pollIdOf } from "../groups/pollIds";
import { sendPostToGroup } from "../groups/send";
import { isConnected } from "../relaySocket";
import { isCurrent } from "./isCurrent";
import type { Outcome } from "./outcome";

/** A scheduled post of a group, when it is due: up to three messages. */

type Part = Pick<
  Parameters<typeof sendPostToGroup>[0],
  "text" | "bubbleText" | "msgType" | "mediaUri" | "silent"
>;

interface PostMedia {
  /** Data: the staged file is deleted once the post is out, and the bubble stays. */
  image: string | null;
  /** A blob. */
  file: string | null;
}

/** In the order in which they are sent. */
export function partsOfPost(text: string, options: GroupPostOptions, media: PostMedia): Part[] {
  const { asGroup, pinned, notify, replies, fileName, linkUrl, poll } = options;
  const { image, file } = media;
  const written = [text.trim() ? text : "", linkUrl ?? ""].filter(Boolean).join("\n\n");
  const flags = { asGroup, pinned, silent: !notify, repliesOff: !replies };
  const post = buildGroupPostBody(written, flags);
  const silent = !notify || undefined; // these two have no room for marks
  const parts: Part[] = [];
  if (image) {
    const text = `[image:${image}]${post}`;
    parts.push({ text, bubbleText: post, msgType: "image", mediaUri: image });
  } else if (written) parts.push({ text: post, msgType: undefined, mediaUri: null });
  if (file) {
    const marker = attachmentMarker({ type: "file", uri: file, fileName });
    parts.push({
      text: marker,
      bubbleText: fileName || "file",
      msgType: "file",
      mediaUri: file,
      silent,
    });
  }
  if (poll && poll.options.length >= 2) {
    parts.push({ text: pollBody(poll), msgType: "poll", mediaUri: null, silent });
  }
  return parts;
}

/** Fails when something of it couldn't be sent; all of it is sent again then, under the same ids. */
export async function sendGroupPost(
  row: ScheduledMessage,
  identity: Identity,
  checkProfile: () => void,
): Promise<Outcome> {
  const group = await getGroup(row.recipientOrvelId);
  if (group?.removed || !canScheduleGroupPost(group, identity.orvelId)) return "failed";
  const text = await decryptBody(row.encryptedPayload);
  const options = await decryptPostOptions(row.postMeta);
  checkProfile();
  if (text === DECRYPTION_ERROR) return "failed";
  if (options.filePath && !isConnected()) return "waits";

  let file: string | null = null;
  try {
    if (options.filePath) file = await encryptAndUploadMedia(options.filePath);
  } catch (error) {
    if (error instanceof UploadUnansweredError) return "held";
    throw error;
  }
  const image = await toDataUri(options.imagePath);
  checkProfile();
  const parts = partsOfPost(text, options, { image, file });
  if (parts.length === 0) throw new Error("nothing to post");
  if (!(await isCurrent(row))) {
    if (file) await deletePersistedMedia(file);
    return "withdrawn";
  }
  await publish(row, identity, parts, checkProfile);
  return "sent";
}

export async function publish(
  { id, createdAt, sendAt, recipientOrvelId: groupId }: ScheduledMessage,
  identity: Identity,
  parts: readonly Part[],
  checkProfile: () => void,
): Promise<void> {
  for (const [at, part] of parts.entries()) {
    // A weekly post has new ones each time, and so has one that is corrected when it is out already.
    const partId = uuidOf(`${id} ${createdAt} ${sendAt} ${at}`);
    const bubbleId = part.msgType === "poll" ? pollIdOf(identity.orvelId, partId) : partId;
    await sendPostToGroup({ ...part, identity, groupId, bubbleId });
    checkProfile();
  }
}
