import type { Identity } from "@/crypto/identity";
import {
  encryptAndUploadAll,
  encryptAndUploadMedia,
  type PickedItem,
  refuseTooLarge,
  resolveMedia,
} from "@/crypto/media";
import {
  enqueueJobOfMessage,
  getMessage,
  guardProfile,
  lastBeforeOvertaken,
  previousText,
  type SentSince,
  sentBefore,
  writtenAt,
} from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { relayNow } from "@/net/relayClock";
import { hook } from "@/runtime/hook";
import { findContact, zeroTrustBlocks } from "@/store/contacts";
import { isGroupId } from "@/store/groups/ids";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { findShown } from "@/store/messages/state";
import { isDuress } from "@/store/shownData";
import { isViewOnce } from "@/types/markers";
import type { Message } from "@/types/message";
import { DAY_MS } from "@/utils/durations";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import {
  attachmentMarker,
  buildMultiPayload,
  captionOf,
  isMediaMessage,
  isPeerMediaRef,
  mediaExtFor,
  mediaMimeFor,
  mediaWireText,
} from "../bodyMarkers";
import type { MessagePayload } from "../sending/payload";
import { sendSoon } from "./flush";
import { directJob } from "./jobs";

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

/** All that waits in the group without a job, in its order. */
export const sendWaitingInGroup = hook<(identity: Identity, groupId: string) => Promise<void>>(
  async () => {},
);

/** Registered by the groups: what was written there since, once more to one of the members. */
export const repeatInGroups = hook<
  (identity: Identity, memberId: string, since: SentSince, createdAt: number) => Promise<void>
>(async () => {});

/** This phone has noted it for its user. What somebody types never begins like that. */
const isCall = ({ body }: Message): boolean => body.startsWith("[call:");

type Media = Pick<Message, "mediaUri" | "attachments">;

/** What stands in their place are the app's words, in its user's language. */
const lacksFiles = ({ attachments }: Media): boolean => attachments?.length === 0;

/** A local file with the content; null when it can't be had. */
const fileOf = (uri: string, type: string | undefined): Promise<string | null> =>
  resolveMedia(uri, mediaExtFor(type));

/** Uploads the media again: the relay may have forgotten them. Null when they can't be had. */
async function uploadAgain(message: Message): Promise<Media | null> {
  const { type, body, mediaUri, attachments } = message;
  const checkProfile = guardProfile(); // the next one may have another relay
  if (lacksFiles(message)) return null;
  if (mediaUri?.startsWith("data:")) return {}; // travels in its message
  if (mediaUri) {
    const path = await fileOf(mediaUri, type);
    if (path && type === "file") await refuseTooLarge([{ uri: path, fileName: body }]);
    checkProfile();
    if (!path) return null;
    const mimeType = isMediaMessage(type) ? mediaMimeFor(type, path) : undefined;
    return { mediaUri: await encryptAndUploadMedia(path, mimeType) };
  }
  if (!attachments?.length) return {};
  const items: PickedItem[] = [];
  for (const attachment of attachments) {
    const uri = await fileOf(attachment.uri, attachment.type);
    if (!uri) return null;
    items.push({ ...attachment, uri, type: attachment.mimeType });
  }
  await refuseTooLarge(items);
  checkProfile();
  const uploaded = await encryptAndUploadAll(items);
  return { attachments: attachments.map((one, i) => ({ ...one, uri: uploaded[i]?.uri ?? "" })) };
}

/** The bubble names what is sent now. */
async function showUploaded({ id, chatId }: Message, { mediaUri, attachments }: Media) {
  const { setMediaUri, setAttachments } = useMessages.getState();
  if (mediaUri) await setMediaUri(chatId, id, mediaUri);
  if (attachments) await setAttachments(chatId, id, attachments);
}

function wireTextOf(message: Message): string {
  const { type, body, mediaUri, attachments } = message;
  // Earlier versions stored an own announcement as it had left.
  if (mediaUri && body.startsWith("[") && body.includes(`:${mediaUri}]`)) return body;
  if (attachments?.length) return buildMultiPayload(attachments, captionOf(message));
  if (type === "file" && mediaUri) return attachmentMarker({ type, uri: mediaUri, fileName: body });
  return mediaWireText({ type, body, mediaUri });
}

/** Among the texts of its writer. */
type TextPlace = Pick<MessagePayload, "after" | "formerPlace">;

const payloadOf = (text: string, { replyToId }: Message, place: TextPlace): string => {
  const { displayName, avatarColor, profileStatus } = useIdentity.getState();
  const payload: MessagePayload = {
    type: "direct_msg",
    text,
    senderName: displayName,
    senderColor: avatarColor,
    senderStatus: profileStatus,
    senderImage: null,
    ...(replyToId && { replyToId }),
    ...place,
  };
  return JSON.stringify(payload);
};

/** One that was written before the chat had a timer goes by it, too. */
async function limitLifetime({ id, chatId, expiresAt, lifetimeMs }: Message): Promise<void> {
  const { lifetimeOfNew, setLifetime } = useMessages.getState();
  const ofChat = lifetimeOfNew(chatId);
  if (ofChat !== null && !expiresAt && !lifetimeMs) await setLifetime(chatId, id, ofChat);
}

/**
 * Of a message that was sent before. Null for one whose media would have to be uploaded again, and for
 * what never leaves.
 */
export function textOfSent(message: Message): string | null {
  const { mediaUri, attachments } = message;
  const uris = [...(mediaUri ? [mediaUri] : []), ...(attachments ?? []).map(({ uri }) => uri)];
  const neverLeaves = isCall(message) || isViewOnce(message) || lacksFiles(message);
  return !neverLeaves && uris.every(isPeerMediaRef) ? wireTextOf(message) : null;
}

/** `idAtPeer`: of an own message. */
export async function formerPlaceOf(
  message: Message,
  idAtPeer: (id: string, type: string | null) => string,
): Promise<TextPlace> {
  const before = await sentBefore(message);
  return {
    ...(before?.expectedId && { after: before.expectedId }),
    formerPlace: {
      writtenAt: await writtenAt(message),
      after: before && idAtPeer(before.id, before.type),
      ...(before && { afterWrittenAt: await writtenAt({ ...before, chatId: message.chatId }) }),
    },
  };
}

export async function payloadOfSent(message: Message): Promise<string | null> {
  const text = textOfSent(message);
  if (text === null) return null;
  return payloadOf(text, message, await formerPlaceOf(message, (id) => id));
}

/** The reader's phone looks for later ones no further back. */
const MAX_OVERTAKEN_MS = 30_000;

/**
 * The words about a photo have left before it is uploaded: the reader's phone puts it above them. The time lies
 * ahead, so that it goes by the arrival: by the true one the photo may seem older than the chat's deletion there.
 */
async function placeAboveLater(message: Message): Promise<TextPlace> {
  if (Date.now() - message.createdAt > MAX_OVERTAKEN_MS) return {};
  const after = await lastBeforeOvertaken(message);
  return after === null ? {} : { formerPlace: { writtenAt: relayNow() + DAY_MS, after } };
}

async function needUnblocked(chatId: string): Promise<void> {
  if ((await findContact(chatId))?.blocked) throw new Error("contact_blocked");
}

/** False when there is nothing to send. What was deleted meanwhile stays here, and is no failure. */
async function resend(
  identity: Identity,
  message: Message,
  checkProfile: () => void,
): Promise<boolean> {
  const { id: bubbleId, chatId, type } = message;
  await needUnblocked(chatId);
  const uploaded = await uploadAgain(message);
  await needUnblocked(chatId); // an upload may take minutes
  checkProfile();
  if (!uploaded) return false;
  await showUploaded(message, uploaded);
  checkProfile();
  const current = { ...message, ...uploaded };
  const text = wireTextOf(current);
  // Again, if it was settled as forgotten meanwhile. Before the job is there: that may end at once,
  // and a sent message must not wait again.
  await useMessages.getState().updateDelivery(chatId, bubbleId, "pending");
  const mediaUri = current.mediaUri ?? null;
  const group = { identity, groupId: chatId, bubbleId, text, msgType: type, mediaUri };
  if (await sendGroupHook(group)) return true;
  const contact = await findContact(chatId);
  if (!contact) return false;
  await limitLifetime(message);
  checkProfile();
  const isStored = await inTurn(locks.sendingTo(chatId), async () => {
    checkProfile();
    const place = { after: await previousText(message), ...(await placeAboveLater(message)) };
    return enqueueJobOfMessage(directJob(bubbleId, contact, payloadOf(text, message, place)));
  });
  if (!isStored) return true;
  sendSoon(identity);
  return true;
}

/** Resends a failed message of this phone. False when there was nothing to do. */
export async function retryFailedMessage(
  identity: Identity,
  chatId: string,
  bubbleId: string,
): Promise<boolean> {
  const { updateDelivery } = useMessages.getState();
  const message =
    findShown(useMessages.getState(), chatId, bubbleId) ??
    (isDuress() ? null : await getMessage(bubbleId));
  if (message?.chatId !== chatId || message.direction !== "out") return false;
  if (message.deliveryStatus !== "failed") return false;
  if (message.deleted || isViewOnce(message)) return false;
  if (isDuress()) {
    await updateDelivery(chatId, bubbleId, "pending");
    return true;
  }
  if (zeroTrustBlocks(chatId)) throw new Error("zero_trust_blocked");
  return sendBubble(identity, message);
}

/**
 * For one whose sending has ended, with the app or as the profile was left, before its files were at a
 * relay, right after that, or before a restored group had answered.
 */
export async function sendInterrupted(identity: Identity, messageId: string): Promise<boolean> {
  const message = await getMessage(messageId);
  if (!message || message.deleted || isViewOnce(message) || zeroTrustBlocks(message.chatId)) {
    return false;
  }
  const { chatId, mediaUri, attachments } = message;
  const isReady = textOfSent(message) !== null;
  const isInGroup = isGroupId(chatId);
  // Words are stored with what sends them, but files are uploaded before that is.
  if (isReady && !isInGroup && !mediaUri && !attachments?.length) return false;
  const sending =
    isReady && isInGroup ? sendWaitingInGroup(identity, chatId) : sendBubble(identity, message);
  void sending.catch(() => {}); // it shows that it has failed
  return true;
}

/**
 * Sends what a bubble of this phone shows, once its media are uploaded. A failure marks the bubble.
 * False when there was nothing to send.
 */
export async function sendBubble(identity: Identity, message: Message): Promise<boolean> {
  const { id, chatId } = message;
  const { updateDelivery } = useMessages.getState();
  const fail = () => updateDelivery(chatId, id, "failed").catch(() => {});
  return runForProfile(identity.secretKey.slot, async (checkProfile) => {
    try {
      await updateDelivery(chatId, id, "pending"); // at once: an upload takes its time
      const isStarted = await resend(identity, message, checkProfile);
      if (!isStarted) await fail();
      return isStarted;
    } catch (error) {
      checkProfile();
      await fail();
      throw error;
    }
  });
}
