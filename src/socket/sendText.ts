import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { countOutboxJobsForBubble } from "@/db/local";
import type { Contact } from "@/types/contact";
import { fromB64 } from "@/utils/encoding";
import { sendMessage } from "./send";

interface NewText {
  identity: Identity;
  contact: Contact;
  text: string;
  replyToId?: string;
}

/** Fails only when the text won't go out by itself any more. */
export async function sendText({ identity, contact, text, replyToId }: NewText): Promise<void> {
  const messageId = randomUuid();
  try {
    await sendMessage({
      identity,
      recipientOrvelId: contact.orvelId,
      recipientPublicKey: fromB64(contact.publicKeyB64),
      plaintext: text,
      messageId,
      replyToId,
    });
  } catch (error) {
    const jobs = await countOutboxJobsForBubble(messageId).catch(() => 0);
    if (jobs === 0) throw error;
  }
}
