/*
 * Reads a contact's notification level from two stores and writes a chosen one back to both.
 */
import { isContactMutedNow } from "@/notifications/muteRules";
import { useContacts } from "@/store/contacts";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";

export const NOTIFICATION_LEVELS = ["all", "mentions", "none"] as const;
export type NotificationLevel = (typeof NOTIFICATION_LEVELS)[number];

export function notificationLevel(
  contact: Contact,
  mentionsOnlyChats: readonly string[],
): NotificationLevel {
  // The mute is asked first, so a muted contact who is also on the mentions list reads as "none".
  if (isContactMutedNow(contact, Date.now())) return "none";
  return mentionsOnlyChats.includes(contact.orvelId) ? "mentions" : "all";
}

export async function setNotificationLevel(
  contact: Contact,
  level: NotificationLevel,
): Promise<void> {
  const { orvelId } = contact;
  const { mentionsOnlyChats, set } = usePreferences.getState();
  // Taking the ID out first keeps it from being listed twice when "mentions" is chosen again.
  const others = mentionsOnlyChats.filter((id) => id !== orvelId);
  await set("mentionsOnlyChats", level === "mentions" ? [...others, orvelId] : others);
  const { muteContact } = useContacts.getState();
  if (level === "none") await muteContact(orvelId, true, 0);
  else if (isContactMutedNow(contact, Date.now())) await muteContact(orvelId, false);
}
