import { findContact } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { rememberShownData } from "@/store/shownData";
import type { ScheduledMessage } from "@/types/queue";
import { fromB64 } from "@/utils/encoding";
import { sendMessage } from "../send";

/** In duress mode: the texts appear in their chats, and nobody outside learns of them. */
export async function pretendToSend(due: readonly ScheduledMessage[]): Promise<void> {
  const isStillShown = rememberShownData();
  const { identity } = useIdentity.getState();
  const { show } = useScheduledMessages.getState();
  for (const { id, recipientOrvelId, postMeta: plaintext = "" } of due) {
    const contact = await findContact(recipientOrvelId);
    if (!identity || !contact || !isStillShown()) return;
    const recipientPublicKey = fromB64(contact.publicKeyB64);
    await sendMessage({ identity, recipientOrvelId, recipientPublicKey, plaintext, messageId: id });
    if (isStillShown()) show(id, { status: "sent" });
  }
}
