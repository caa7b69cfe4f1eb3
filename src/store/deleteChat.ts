import { lastMessageByChat } from "@/db/local";
import { holdBack, useContacts } from "./contacts";
import { useMessages } from "./messages";
import { useScheduledMessages } from "./scheduledMessages";
import { ifStillShown, isDuress } from "./shownData";

/** With what is to go out there later. The contact stays, and the chat comes back with a new message. */
export async function deleteChat(orvelId: string): Promise<void> {
  const hide = ifStillShown(() => useContacts.getState().setChatHidden(orvelId, true));
  const clear = ifStillShown(() => useMessages.getState().clearChat(orvelId));
  await useScheduledMessages.getState().cancelAllTo(orvelId);
  if (isDuress()) {
    await clear();
    return hide();
  }
  const clearing = clear();
  const hideIfEmpty = async () => {
    await clearing;
    if ((await lastMessageByChat(orvelId)) === null) await hide();
  };
  // Cleared at once: others may use the session for long, and what is read meanwhile is new. Held back while
  // the chat is hidden, or a text would stand in one that nobody sees.
  await Promise.all([clearing, holdBack(orvelId, hideIfEmpty)]);
}
