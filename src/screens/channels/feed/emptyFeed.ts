import { useChannels } from "@/store/channels";
import { useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";

type Channels = ReturnType<typeof useChannels.getState>;

/** Who is isn't offered among those whose posts can't be read. */
export const isBlocked = (orvelId: string, contacts: readonly Contact[]): boolean =>
  contacts.some((contact) => contact.orvelId === orvelId && contact.blocked);

/** The text of a feed without posts; null while nobody knows why there are none. */
export function whyEmpty(
  channelId: string,
  channels: Channels,
  contacts: readonly Contact[] = [],
): string | null {
  const isThis = (one: { channelId: string }) => one.channelId === channelId;
  const { subscribed, directory, hydrated, pendingApplications, endings } = channels;
  const { feeds, progress, banned, loading, troubles } = channels;
  if (subscribed.some(isThis)) {
    const strangers = progress[channelId]?.strangers ?? [];
    const isHidden = strangers.some(
      (one) => !banned[channelId]?.includes(one) && !isBlocked(one, contacts),
    );
    const isOpen = feeds[channelId] && !loading.includes(channelId) && !troubles[channelId];
    return isOpen && !isHidden ? "channels.feedEmpty" : null; // else the page says why
  }
  const ending = endings[channelId];
  if (ending) return ending === "banned" ? "channels.banned" : "channels.deleted";
  if (pendingApplications.some(isThis)) return "channels.applySentDesc";
  if (!hydrated) return null;
  const isPrivate = directory.find(isThis)?.channelType === "approval";
  return isPrivate ? "channels.notFollowedPrivate" : "channels.notFollowed";
}

export function useWhyEmpty(channelId: string): string | null {
  const contacts = useContacts((s) => s.contacts);
  return useChannels((channels) => whyEmpty(channelId, channels, contacts));
}
