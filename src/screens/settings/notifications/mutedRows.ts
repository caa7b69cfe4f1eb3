/*
 * Turns the stored mutes into rows for display, contacts first and then chats, leaving out those
 * that are no longer in force at `now`. It reads no store and no clock, so the same arguments give
 * the same rows.
 */
import { isChatMutedNow, isContactMutedNow } from "@/notifications/muteRules";
import type { Preferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";

export interface MutedRow {
  id: string;
  name: string;
  /** Epoch ms; 0 or missing: until it is unmuted. */
  until?: number | null;
  /** A contact's own mute, or one of its chat. The same person can have both. */
  kind: "contact" | "chat";
}

export function mutedRows(
  contacts: readonly Contact[],
  groups: readonly Group[],
  preferences: Pick<Preferences, "mutedChats" | "mutedChatsUntil">,
  now: number,
): MutedRow[] {
  // Looks among the groups, then the contacts, and falls back to the id itself: a muted chat that
  // neither list knows still gets a row and can be unmuted.
  const nameOf = (chatId: string): string =>
    groups.find(({ id }) => id === chatId)?.name ??
    contacts.find(({ orvelId }) => orvelId === chatId)?.name ??
    chatId;
  return [
    ...contacts
      .filter((contact) => isContactMutedNow(contact, now))
      .map(
        ({ orvelId, name, mutedUntil }): MutedRow => ({
          id: orvelId,
          name,
          until: mutedUntil,
          kind: "contact",
        }),
      ),
    ...preferences.mutedChats
      .filter((id) => isChatMutedNow(preferences, id, now))
      .map(
        (id): MutedRow => ({
          id,
          name: nameOf(id),
          until: preferences.mutedChatsUntil[id],
          kind: "chat",
        }),
      ),
  ];
}
