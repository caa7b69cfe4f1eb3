/*
 * Tells whether a mute holds at a given time, and works out the preferences after a chat is muted
 * or unmuted. A flag or list entry says that there is a mute, and muteActive judges its end, so an
 * ended mute can stay stored without effect.
 */
import type { Preferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import { without } from "@/utils/without";

type MutedChats = Pick<Preferences, "mutedChats" | "mutedChatsUntil">;

/** Without an end, or with 0, until it is unmuted. */
export const muteActive = (until: number | null | undefined, now: number): boolean =>
  !until || until > now;

export const isContactMutedNow = (
  contact: Pick<Contact, "muted" | "mutedUntil"> | null | undefined,
  now: number,
): boolean => contact?.muted === true && muteActive(contact.mutedUntil, now);

export const isChatMutedNow = (
  preferences: Partial<MutedChats> | null | undefined,
  chatId: string,
  now: number,
): boolean =>
  Boolean(preferences?.mutedChats?.includes(chatId)) &&
  muteActive(preferences?.mutedChatsUntil?.[chatId], now);

/** What the preferences become. */
export function withChatMute(
  { mutedChats, mutedChatsUntil }: MutedChats,
  chatId: string,
  muted: boolean,
  until = 0,
): MutedChats {
  // Taken out first, so that muting twice doesn't list the chat twice.
  const others = mutedChats.filter((id) => id !== chatId);
  // An earlier end would otherwise limit a new mute that has none.
  const othersUntil = without(mutedChatsUntil, chatId);
  return {
    mutedChats: muted ? [...others, chatId] : others,
    mutedChatsUntil: muted && until > 0 ? { ...othersUntil, [chatId]: until } : othersUntil,
  };
}
