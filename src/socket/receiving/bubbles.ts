import { sha256 } from "@/crypto/primitives";
import { getMessage, guardProfile, isPastText, type Receipt, saveReceipt } from "@/db/local";
import { inOwnTime, knownRelayTime } from "@/net/relayClock";
import { type IncomingText, showIncomingNotifications } from "@/runtime/services";
import { isVouchedFor } from "@/store/groups/vouching";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import { isViewOnce } from "@/types/markers";
import type { ArrivingMessage, FormerPlace, Message } from "@/types/message";
import { toB64Url, utf8 } from "@/utils/encoding";
import { isPollOfOther } from "../groups/pollIds";
import { MAX_TEXT_BYTES, receivedText } from "../typedText";
import { isMessageId, type ReceivedMessage } from "./payload";
import { ownTimeOf, type ReceivedEnvelope } from "./readInSession";
import { blobsOf, resolveReceivedText } from "./text";
import { fetchInBackground } from "./unaskedMedia";

/** Messages of peers on their way into the chats. */

/**
 * Of someone whom the user hasn't accepted. The chat list holds the newest text of every chat, and
 * strangers could make it so long that the app no longer starts.
 */
const MAX_STRANGERS_TEXT = 10_000;

/** By default nothing is cut that the app lets people send: no character takes less than a byte. */
const shortened = (text: string, maxLength = MAX_TEXT_BYTES): string =>
  text.length > maxLength ? `${text.slice(0, maxLength)}…` : text;

/** For an id that can't be used as it is: the same one for every repeat. */
export const localIdOf = (senderId: string, envelopeId: string): string =>
  toB64Url(sha256(utf8(`${senderId}\n${envelopeId}`)));

/**
 * Stores it under the id that its sender chose, unless that names a message of someone else, and the
 * receipt with it. Gives the id; null, and no change, when the message is there already.
 */
async function appendUnderOwnId(
  message: ArrivingMessage,
  envelopeId: string,
  receipt: Receipt,
  isLate: boolean,
): Promise<string | null> {
  const { appendReceived } = useMessages.getState();
  const { chatId, senderId } = message;
  const authorId = senderId ?? chatId;
  const localId = localIdOf(authorId, envelopeId);
  if (isMessageId(envelopeId) && !isPollOfOther(envelopeId, authorId)) {
    const outcome = await appendReceived({ ...message, id: envelopeId }, receipt, isLate);
    if (outcome === "stored") return envelopeId;
    const known = await getMessage(envelopeId);
    const isRepeat =
      known?.chatId === chatId && known.senderId === senderId && known.direction === "in";
    if (isRepeat) return null;
  }
  const outcome = await appendReceived({ ...message, id: localId }, receipt, isLate);
  return outcome === "stored" ? localId : null;
}

/** As it is shown. Null for one that has expired on its way, or was deleted here before. */
export async function bubbleOf(
  { text, messageType, replyToId, expiresAt: expiresAtRelay, formerPlace }: ReceivedMessage,
  { envelope, contact }: ReceivedEnvelope,
): Promise<ArrivingMessage | null> {
  const isPast = formerPlace && isPastText(contact.orvelId, envelope.id, formerPlace.writtenAt);
  if (await isPast) return null;
  const expiresAt = expiresAtRelay && inOwnTime(expiresAtRelay);
  if (expiresAtRelay !== null && expiresAt !== null && expiresAt <= Date.now()) {
    // The clock may have been set right while the app was closed: the text comes again until a relay tells.
    const isDoubtful = expiresAtRelay > Date.now() && knownRelayTime() === null;
    if (isDoubtful) throw new Error("the time isn't known yet");
    return null;
  }
  const senderId = contact.orvelId;
  const checkProfile = guardProfile();
  const resolved = await resolveReceivedText(text, localIdOf(senderId, envelope.id));
  checkProfile();
  return {
    id: envelope.id,
    chatId: senderId,
    direction: "in",
    createdAt: ownTimeOf(envelope),
    senderId,
    replyToId,
    expiresAt,
    sentAt: envelope.sentAt,
    formerPlace,
    ...resolved,
    body: shortened(resolved.body, contact.pending ? MAX_STRANGERS_TEXT : undefined),
    type: resolved.type ?? messageType,
  };
}

/** The message and the receipt are stored in one step. */
export async function storeReceivedMessage(
  payload: ReceivedMessage,
  received: ReceivedEnvelope,
  receipt: Receipt,
  isLate: boolean,
): Promise<void> {
  const message = await bubbleOf(payload, received);
  // What never shows has nobody asked for others: its sender would learn unseen which texts are still here.
  if (!message) return saveReceipt({ ...receipt, missingTexts: [] });
  const id = await appendUnderOwnId(message, received.envelope.id, receipt, isLate);
  if (!id) return saveReceipt(receipt);
  followUp(received.contact, [{ text: payload.text, message: { ...message, id } }]);
}

/** What begins once messages of one person are stored. */
export function followUp(
  contact: Contact,
  arrivals: readonly (IncomingText & { message: Message })[],
): void {
  const { orvelId, name, pending } = contact;
  const shown = arrivals.map((one) => ({ ...one, text: receivedText(one.text) }));
  showIncomingNotifications(orvelId, name, shown).catch(() => {});
  // A stranger names the host: it hears nothing of us before somebody looks at the picture.
  if (pending) return;
  for (const { message } of arrivals) fetchInBackground(orvelId, blobsOf(message));
}

export interface GroupText {
  senderName: string;
  body: string;
  msgType: string | null;
  formerPlace: FormerPlace | null;
}

/** As it is shown. */
export async function groupBubbleOf(
  { envelope, contact }: ReceivedEnvelope,
  { senderName, body, msgType, formerPlace }: GroupText,
  groupId: string,
): Promise<ArrivingMessage> {
  const senderId = contact.orvelId;
  const checkProfile = guardProfile();
  const isPlain = isViewOnce({ body }); // there is no such thing in a group
  const resolved = isPlain
    ? { body }
    : await resolveReceivedText(body, localIdOf(senderId, envelope.id));
  checkProfile();
  return {
    id: envelope.id,
    chatId: groupId,
    direction: "in",
    createdAt: ownTimeOf(envelope),
    senderId,
    sentAt: envelope.sentAt,
    formerPlace,
    ...resolved,
    body: `${senderName}: ${shortened(resolved.body)}`,
    type: resolved.type ?? msgType ?? "text",
  };
}

/** Gives the message as it is stored; null when it was there already. */
export async function storeGroupMessage(
  received: ReceivedEnvelope,
  text: GroupText & { pollId: string | null },
  group: Group,
  receipt: Receipt,
  isLate: boolean,
): Promise<Message | null> {
  const message = await groupBubbleOf(received, text, group.id);
  const ownId = isMessageId(text.pollId) ? text.pollId : received.envelope.id;
  const id = await appendUnderOwnId(message, ownId, receipt, isLate);
  if (id) fetchForGroup(group, message);
  else await saveReceipt(receipt);
  return id ? { ...message, id } : null;
}

export function fetchForGroup(group: Group, message: Message): void {
  if (isVouchedFor(group, message.senderId)) fetchInBackground(group.id, blobsOf(message));
}
