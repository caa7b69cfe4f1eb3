import type { Identity } from "@/crypto/identity";
import { sendGroupMessage } from "@/socket/groups/send";
import { sendText } from "@/socket/sendText";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";

/** Whom a chat is with. */
export type Conversation =
  | { kind: "contact"; chatId: string; contact: Contact }
  | { kind: "group"; chatId: string; group: Group };

export const withContact = (contact: Contact): Conversation => ({
  kind: "contact",
  chatId: contact.orvelId,
  contact,
});

export const withGroup = (group: Group): Conversation => ({
  kind: "group",
  chatId: group.id,
  group,
});

interface NewText {
  text: string;
  replyToId?: string;
  /** Called once the chat has it. */
  onStored?: () => void;
}

/** Fails only when the text won't go out by itself any more. */
export function sendToConversation(
  identity: Identity,
  conversation: Conversation,
  { text, ...rest }: NewText,
): Promise<void> {
  if (conversation.kind === "contact") {
    return sendText({ identity, contact: conversation.contact, text, ...rest });
  }
  return sendGroupMessage({ identity, groupId: conversation.chatId, plaintext: text, ...rest });
}
