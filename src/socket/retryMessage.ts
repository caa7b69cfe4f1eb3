import type { Identity } from "@/crypto/identity";
import { encryptAndUploadMedia, resolveMedia } from "@/crypto/media";
import { enqueueOutboxJob } from "@/db/local";
import { hook } from "@/runtime/hook";
import { runForProfile } from "@/runtime/profileWork";
import { findContact, zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { isDuress } from "@/store/shownData";
import type { Message } from "@/types/message";
import { isMediaMessage, mediaExtFor, mediaMimeFor, mediaWireText } from "./bodyMarkers";
import { armOutboxScheduler, flushOutbox } from "./outboxFlush";
import { directJob } from "./outboxJobs";
import type { MessagePayload } from "./payload";
import { isConnected } from "./relaySocket";

/** What the groups need to send a message of theirs once more, under the bubble that is there. */
export interface GroupResend {
  identity: Identity;
  groupId: string;
  bubbleId: string;
  text: string;
  msgType: string | undefined;
  mediaUri: string | null;
}

/** Registered by the groups. False: there is no such group. */
export const sendGroupHook = hook<(message: GroupResend) => Promise<boolean>>(async () => false);

const isViewOnce = ({ type, body }: Message): boolean =>
  type === "view_once" || body.startsWith("[viewonce");

/** Uploads the media again: the relay may have forgotten it. Null when the file can't be had. */
async function uploadAgain({ type, mediaUri }: Message): Promise<string | null> {
  const path = mediaUri?.startsWith("blob:")
    ? await resolveMedia(mediaUri, mediaExtFor(type))
    : mediaUri;
  return path ? encryptAndUploadMedia(path, mediaMimeFor(type, path)) : null;
}

const payloadOf = (text: string, { replyToId, expiresAt }: Message): string => {
  const { displayName, avatarColor, profileStatus } = useIdentity.getState();
  const payload: MessagePayload = {
    type: "direct_msg",
    text,
    senderName: displayName,
    senderColor: avatarColor,
    senderStatus: profileStatus,
    senderImage: null,
    ...(replyToId && { replyToId }),
    ...(expiresAt && { expiresAt }),
  };
  return JSON.stringify(payload);
};

/** False when there is nothing to send. */
async function resend(identity: Identity, message: Message): Promise<boolean> {
  const { id: bubbleId, chatId } = message;
  const { setMediaUri, updateDelivery } = useMessages.getState();
  let { mediaUri = null } = message;
  if (mediaUri && isMediaMessage(message.type)) {
    mediaUri = await uploadAgain(message);
    if (!mediaUri) return false;
    await setMediaUri(chatId, bubbleId, mediaUri);
  }
  const text = mediaWireText({ ...message, mediaUri });
  // Before the job is there: it may end at once, and a sent message must not wait again.
  await updateDelivery(chatId, bubbleId, "pending");
  const group = { identity, groupId: chatId, bubbleId, text, msgType: message.type, mediaUri };
  if (await sendGroupHook(group)) return true;
  const contact = await findContact(chatId);
  if (!contact) return false;
  await enqueueOutboxJob(directJob(bubbleId, contact, payloadOf(text, message)));
  if (isConnected()) void flushOutbox(identity);
  else void armOutboxScheduler(identity);
  return true;
}

/** Resends a failed message of this phone. False when there was nothing to do. */
export async function retryFailedMessage(
  identity: Identity,
  chatId: string,
  bubbleId: string,
): Promise<boolean> {
  const { byChat, updateDelivery } = useMessages.getState();
  const message = byChat[chatId]?.find(({ id }) => id === bubbleId);
  if (message?.direction !== "out" || message.deliveryStatus !== "failed") return false;
  if (isViewOnce(message)) return false;
  if (isDuress()) {
    await updateDelivery(chatId, bubbleId, "pending");
    await updateDelivery(chatId, bubbleId, "sent");
    return true;
  }
  if (zeroTrustBlocks(chatId)) throw new Error("zero_trust_blocked");
  const fail = () => updateDelivery(chatId, bubbleId, "failed").catch(() => {});
  return runForProfile(identity.secretKey.slot, async () => {
    try {
      const isStarted = await resend(identity, message);
      if (!isStarted) await fail();
      return isStarted;
    } catch (error) {
      await fail();
      throw error;
    }
  });
}
