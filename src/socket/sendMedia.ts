import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { zeroTrustBlocks } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { isDuress } from "@/store/shownData";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { sendBubble } from "./outbox/retryMessage";

/** What the bubble shows: its text, and files on this phone. */
export type MediaDraft = Pick<Message, "type" | "body" | "mediaUri" | "attachments">;

interface NewMedia {
  identity: Identity;
  contact: Contact;
  draft: MediaDraft;
}

/**
 * Shows the bubble at once, uploads the files, then sends. Fails with the reason when it won't go
 * out by itself; a bubble that is there by then can be tried again.
 */
export async function sendMedia({ identity, contact, draft }: NewMedia): Promise<void> {
  const chatId = contact.orvelId;
  if (zeroTrustBlocks(chatId)) throw new Error("zero_trust_blocked");
  const { append, expiryOfNew } = useMessages.getState();
  const createdAt = Date.now();
  const message: Message = {
    ...draft,
    id: randomUuid(),
    chatId,
    direction: "out",
    createdAt,
    expiresAt: expiryOfNew(chatId, createdAt),
    deliveryStatus: isDuress() ? "sent" : "pending",
  };
  await append(message);
  if (isDuress()) return;
  if (!(await sendBubble(identity, message))) throw new Error("media_missing");
}
