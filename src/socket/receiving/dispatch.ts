import { openSenderKeyDistribution } from "@/crypto/channelKey";
import { saveSenderKey } from "@/crypto/channelKeyStore";
import { setContactDeliveryToken } from "@/crypto/deliveryToken";
import {
  enqueueOutboxJob,
  getActiveDbSlot,
  getGroup,
  getMessage,
  guardProfile,
  markReadByPeer,
  perProfile,
  type Receipt,
  saveReceipt,
} from "@/db/local";
import { canonicalRelay, relayRefFromOnion } from "@/net/relay";
import { relayNow } from "@/net/relayClock";
import { hook } from "@/runtime/hook";
import { dispatchSealedCallSignal } from "@/runtime/services";
import { isAccepted, useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { rememberShownData } from "@/store/shownData";
import { useTyping } from "@/store/typing";
import { CAP_MAILBOX_LIST, contactHasCap, sanitizeCaps } from "@/utils/caps";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { armOutboxScheduler } from "../outbox/flush";
import { unaskedProfile } from "../outbox/jobs";
import { receivedAvatar } from "../profile/broadcast";
import { CLOCK_MARGIN_MS } from "../sessions/rules";
import { keepAddress } from "./address";
import { localIdOf, storeReceivedMessage } from "./bubbles";
import type {
  Content,
  ProfileUpdate,
  ReceivedMessage,
  ReceivedPayload,
  SenderProfile,
} from "./payload";
import { type ReceivedEnvelope, relayTimeOf } from "./readInSession";
import { missingOf, namedBy } from "./textGaps";

/** What the payloads of peers do. Each can be repeated: a kill may come before it is noted. */

/**
 * "noted": the receipt is still to be saved. "stored": it is. "later": the envelope shall come again.
 */
export type GroupOutcome = "noted" | "stored" | "later";

/**
 * Registered by the groups. The session with the sender is in use until this ends: what it sends must
 * not be waited for.
 */
export const handleGroupMessage = hook<
  (
    received: ReceivedEnvelope,
    fields: Record<string, unknown>,
    receipt: Receipt,
    isLate?: boolean,
  ) => Promise<GroupOutcome>
>(async () => "later");

const TYPING_MS = 5000;

/**
 * The receipt is saved with the effect, or after it. False when it can't be handled now: whatever
 * fails here makes the envelope come again. `isLate`: a later message was read before.
 */
export async function applyPayload(
  payload: ReceivedPayload,
  received: ReceivedEnvelope,
  receipt: Receipt,
  isLate: boolean,
): Promise<boolean> {
  const checkProfile = guardProfile();
  await showProfile(payload.profile, received, isLate);
  checkProfile();
  if (payload.type === "message") {
    const named = namedBy(payload, received, received.contact.orvelId);
    const missingTexts = await missingOf([named], received);
    await storeReceivedMessage(payload, received, { ...receipt, missingTexts }, isLate);
    return true;
  }
  if (payload.type === "group_msg") {
    const outcome = await handleGroupMessage(received, payload.fields, receipt, isLate);
    if (outcome !== "noted") return outcome === "stored";
  } else await takeEffect(payload, received, receipt);
  checkProfile();
  await saveReceipt(receipt);
  return true;
}

/** Blocking silences a person, not the groups that both are in. */
export async function applyOfBlocked(
  payload: ReceivedPayload,
  received: ReceivedEnvelope,
  receipt: Receipt,
): Promise<void> {
  if (payload.type === "group_msg") {
    await handleGroupMessage(received, payload.fields, receipt);
  }
  await saveReceipt(receipt);
}

async function takeEffect(
  payload: Exclude<Content, ReceivedMessage | { type: "group_msg" }>,
  received: ReceivedEnvelope,
  { answer }: Receipt,
): Promise<void> {
  const { contact, identity } = received;
  const senderId = contact.orvelId;
  switch (payload.type) {
    case "profile_update":
      await applyProfileUpdate(payload, received, answer !== undefined);
      return;
    case "msg_delete": {
      const { messageId, groupId } = payload;
      // Somebody else's message may have its id.
      for (const id of [messageId, localIdOf(senderId, messageId)]) {
        await useMessages.getState().remoteDelete(groupId ?? senderId, id, senderId);
      }
      // Where the message is still on its way, it is taken for a known one when it comes.
      const known = await getMessage(messageId);
      const isOfThird = known?.direction === "in" && known.senderId !== senderId;
      if (!known || isOfThird) await saveReceipt({ senderId, envelopeId: messageId });
      return;
    }
    case "read_receipt":
      await markAsRead(senderId, payload.messageIds);
      return;
    case "typing":
      showTyping(senderId, payload.isTyping);
      return;
    case "sender_key_dist": {
      const opened = openSenderKeyDistribution(payload, identity.secretKey, contact.publicKeyB64);
      const isMember = (await getGroup(payload.groupId))?.members.includes(senderId);
      if (isMember && opened?.senderOrvelId === senderId) {
        await saveSenderKey(payload.groupId, senderId, opened.senderKey);
      }
      return;
    }
    case "call_signal": {
      // In order, but not waited for: calls answer in the session that is in use here.
      const { text, expiresAt } = payload;
      const dispatch = () => dispatchSealedCallSignal(senderId, text, expiresAt);
      inTurn(locks.callsOf(senderId), dispatch).catch(() => {});
      return;
    }
    case "malformed":
      return;
  }
}

/** When the latest profile update that was read was sent, by sender and in relay time. */
const updatedAt = perProfile(() => new Map<string, number>());

function isOutdated({ envelope, contact }: ReceivedEnvelope): boolean {
  const latestAt = updatedAt().get(contact.orvelId) ?? 0;
  const isOfWrongClock = latestAt > relayNow() + CLOCK_MARGIN_MS; // which was put back since
  return !isOfWrongClock && relayTimeOf(envelope) < latestAt;
}

/** Of a late message only the photo counts: not every one has it. */
export async function showProfile(
  profile: SenderProfile | null,
  received: ReceivedEnvelope,
  isLate: boolean,
): Promise<void> {
  if (!profile || isOutdated(received)) return;
  const { senderName, senderColor, senderStatus, avatar } = profile;
  const [name, color, status] = isLate ? [] : [senderName, senderColor, senderStatus];
  await useContacts
    .getState()
    .updateContactProfile(received.contact.orvelId, name, color, receivedAvatar(avatar), status);
}

/** How the peer can be reached. */
async function applyProfileUpdate(
  { deliveryToken, mailboxRoot, mailboxes, mailboxRelay, ...update }: ProfileUpdate,
  received: ReceivedEnvelope,
  isAnswered: boolean,
): Promise<void> {
  if (isOutdated(received)) return;
  const { contact, identity } = received;
  const senderId = contact.orvelId;
  updatedAt().set(senderId, relayTimeOf(received.envelope));
  const relay = relayRefFromOnion(mailboxRelay);
  const isTold = mailboxRelay === null || relay !== null;
  const relayOnion = isTold ? (canonicalRelay(relay)?.onion ?? null) : undefined;
  const hadLists = contactHasCap(contact, CAP_MAILBOX_LIST);
  if (mailboxes && !hadLists && !isAnswered && isAccepted(contact)) {
    // It may know nothing but the root of ours: from a first text, or as an older app.
    await enqueueOutboxJob(unaskedProfile(contact));
    void armOutboxScheduler(identity);
  }
  await keepAddress(received, { relayOnion, mailboxRoot, mailboxes });
  const caps = new Set(sanitizeCaps(update.caps) ?? contact.caps);
  // Who has blocked us tells neither root nor list.
  if (mailboxes || (hadLists && !mailboxRoot)) caps.add(CAP_MAILBOX_LIST);
  else caps.delete(CAP_MAILBOX_LIST);
  await useContacts.getState().updateContactCaps(senderId, [...caps]);
  if (deliveryToken) await setContactDeliveryToken(senderId, deliveryToken);
}

/** Only what we wrote to that peer: the ids are its choice. */
async function markAsRead(senderId: string, messageIds: readonly string[]): Promise<void> {
  const isStillShown = rememberShownData();
  const changed = await markReadByPeer(senderId, messageIds);
  if (!isStillShown()) return;
  for (const id of changed) useMessages.getState().showDelivery(senderId, id, "read");
}

function showTyping(senderId: string, isTyping: boolean): void {
  const { setTyping } = useTyping.getState();
  setTyping(senderId, isTyping);
  if (!isTyping) return;
  const slot = getActiveDbSlot();
  setTimeout(() => {
    if (slot === getActiveDbSlot()) setTyping(senderId, false);
  }, TYPING_MS);
}
