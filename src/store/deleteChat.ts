import { useContacts } from "./contacts";
import { useMessages } from "./messages";
import { useScheduledMessages } from "./scheduledMessages";
import { ifStillShown } from "./shownData";

/** With what is to go out there later. The contact stays, and the chat comes back with a new message. */
export async function deleteChat(orvelId: string): Promise<void> {
  const hide = ifStillShown(() => useContacts.getState().setChatHidden(orvelId, true));
  const clear = ifStillShown(() => useMessages.getState().clearChat(orvelId));
  await useScheduledMessages.getState().cancelAllTo(orvelId);
  await clear();
  await hide();
}
