import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import type { Contact } from "@/types/contact";
import { fromB64 } from "@/utils/encoding";
import { isLost } from "./outbox";
import { sendMessage } from "./send";
import type { PayloadType } from "./sending/payload";

interface NewText {
  identity: Identity;
  contact: Contact;
  text: string;
  replyToId?: string;
  /** "direct_msg" when missing. */
  type?: PayloadType;
  /** Epoch ms; the chat's own by default. */
  expiresAt?: number;
  onStored?: () => void;
}

/** Fails only when the text won't go out by itself any more. */
export async function sendText({
  identity,
  contact,
  text,
  onStored,
  ...rest
}: NewText): Promise<void> {
  const messageId = randomUuid();
  let isStored = false;
  try {
    await sendMessage({
      identity,
      recipientOrvelId: contact.orvelId,
      recipientPublicKey: fromB64(contact.publicKeyB64),
      plaintext: text,
      messageId,
      onStored: () => {
        isStored = true;
        onStored?.();
      },
      ...rest,
    });
  } catch (error) {
    if (await isLost(messageId, isStored)) throw error;
  }
}
