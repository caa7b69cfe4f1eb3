import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { sendMessage } from "@/socket/send";
import { messagesOf, useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import { fromB64 } from "@/utils/encoding";

/** Fails only when the chat doesn't show the message: one that it shows tells its own state. */
export async function sendText(identity: Identity, contact: Contact, text: string): Promise<void> {
  const { orvelId, publicKeyB64 } = contact;
  const messageId = randomUuid();
  try {
    await sendMessage({
      identity,
      recipientOrvelId: orvelId,
      recipientPublicKey: fromB64(publicKeyB64),
      plaintext: text,
      messageId,
    });
  } catch (error) {
    const shown = messagesOf(orvelId)(useMessages.getState());
    if (!shown.some(({ id }) => id === messageId)) throw error;
  }
}
