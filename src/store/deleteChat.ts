import { holdBack, useContacts } from "./contacts";
import { useMessages } from "./messages";
import { useScheduledMessages } from "./scheduledMessages";
import { ifStillShown, isDuress } from "./shownData";

/** With what is to go out there later. The contact stays, and the chat comes back with a new message. */
export async function deleteChat(orvelId: string): Promise<void> {
  const hide = ifStillShown(() => useContacts.getState().setChatHidden(orvelId, true));
  const clear = ifStillShown(() => useMessages.getState().clearChat(orvelId));
  const remove = async () => {
    await clear();
    await hide();
  };
  await useScheduledMessages.getState().cancelAllTo(orvelId);
  // What comes meanwhile would stand in a chat that is hidden after it.
  await (isDuress() ? remove() : holdBack(orvelId, remove));
}
