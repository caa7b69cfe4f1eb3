import { PayloadTooLargeError } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { DECRYPTION_ERROR, decryptBody, getMessage, setScheduledUnanswered } from "@/db/local";
import { NotReachedError } from "@/net/notReached";
import { findContact, isRemovedAndBlocked, useContacts, zeroTrustBlocks } from "@/store/contacts";
import { asSent, useMessages } from "@/store/messages";
import { bubbleOfText } from "@/store/scheduledMessages/texts";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import type { ScheduledMessage } from "@/types/queue";
import { fromB64 } from "@/utils/encoding";
import { armOutboxScheduler } from "../outbox";
import { isConnected } from "../relaySocket";
import { type OutgoingMessage, prepareMessage, sendMessage } from "../send";
import { NoMailboxError, RefusedError } from "../sending/routes";
import { NoSessionError } from "../sending/transmit";
import { settleWakeUp } from "../sending/wakeUps";
import { sendEnvelope } from "./envelope";
import { isCurrent } from "./isCurrent";
import { MAX_ATTEMPTS, type Outcome } from "./outcome";

/** A scheduled text to one contact, when it is due. */

/** The key that counts is the one that the contact's relay names now. Fails without an answer. */
async function hasUntrustedKey({ orvelId, zeroTrust }: Contact): Promise<boolean> {
  if (!zeroTrust) return false;
  if (!zeroTrustBlocks(orvelId)) await useContacts.getState().checkKey(orvelId);
  return zeroTrustBlocks(orvelId);
}

async function loadedContact(orvelId: string): Promise<Contact | null> {
  const { get, hydrate } = useContacts.getState();
  if (!get(orvelId)) await hydrate();
  return findContact(orvelId);
}

/** While the recipient's mailbox can't be reached, the text waits there like any other. */
async function leaveToOutbox(message: OutgoingMessage, bubble: Message): Promise<void> {
  const { job } = await prepareMessage(message, bubble);
  await useMessages.getState().append({ ...bubble, deliveryStatus: "pending" }, job);
  await armOutboxScheduler(message.identity);
}

/** What comes of a try that has failed. The chat shows the text once that is for good. */
async function afterFailure(
  row: ScheduledMessage,
  bubble: Message | null,
  error: unknown,
): Promise<Outcome> {
  const isTooLarge = error instanceof PayloadTooLargeError;
  const isStillHere = error instanceof NotReachedError || error instanceof NoSessionError;
  const isRefused = isTooLarge || error instanceof RefusedError;
  if (!isStillHere && !isRefused) return "unanswered";
  if (!row.isUnanswered) await setScheduledUnanswered(row.id, false); // an earlier try may have arrived
  if (isStillHere) return "unanswered";
  const isOver = isTooLarge || row.retryCount + 1 >= MAX_ATTEMPTS;
  if (bubble && isOver) await showFailed(bubble);
  return isTooLarge ? "failed" : "refused";
}

const showFailed = (bubble: Message): Promise<unknown> =>
  useMessages.getState().append({ ...bubble, deliveryStatus: "failed" });

/**
 * It appears in the chat once a relay has it, or when it has failed for good, to be sent again from
 * there. `checkProfile` is the one of `runForProfile`.
 */
export async function sendScheduledText(
  row: ScheduledMessage,
  identity: Identity,
  checkProfile: () => void,
): Promise<Outcome> {
  const shown = await getMessage(row.id); // the phone died before the row was marked
  if (shown) return shown.deliveryStatus === "failed" ? "failed" : "sent";
  const contact = await loadedContact(row.recipientOrvelId);
  // Who was removed, and has written since, is a request.
  if (!contact || contact.pending || isRemovedAndBlocked(contact)) return "failed";
  if (!contact.blocked && !isConnected()) return "waits";

  const text = row.postMeta ? await decryptBody(row.postMeta) : DECRYPTION_ERROR;
  checkProfile();
  const bubble = text === DECRYPTION_ERROR ? null : bubbleOfText(row, text);
  if (contact.blocked) {
    if (bubble) await showFailed(bubble);
    return "failed";
  }
  const sent = bubble && asSent(bubble);
  const message = {
    identity,
    recipientOrvelId: contact.orvelId,
    recipientPublicKey: fromB64(contact.publicKeyB64),
    plaintext: bubble?.body ?? "",
  };
  try {
    if (await hasUntrustedKey(contact)) return "waits";
    checkProfile();
    await setScheduledUnanswered(row.id, true);
    if (!(await isCurrent(row))) return "withdrawn"; // later it would show in the chat
    if (!sent) {
      await sendEnvelope(row.encryptedPayload);
      await settleWakeUp(contact.orvelId, identity, true);
    } else {
      await sendMessage({
        ...message,
        messageId: row.id,
        expiresAt: sent.expiresAt,
        skipLocalAppend: true,
        transient: true,
      });
    }
    checkProfile();
  } catch (error) {
    checkProfile();
    if (bubble && error instanceof NoMailboxError) {
      await leaveToOutbox(message, bubble);
      return "sent";
    }
    return afterFailure(row, bubble, error);
  }
  if (sent) await useMessages.getState().append(sent);
  return "sent";
}
