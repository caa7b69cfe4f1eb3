/*
 * Decides whether a message that has arrived deserves a notification. The checks run in order of
 * strength: open chat, keyword, master switch and mute, then mentions.
 */
import type { Preferences } from "@/store/preferences";

interface Arrival {
  text: string;
  chatId: string;
  isMuted: boolean;
  /** Of the user. */
  ownName: string;
  openChatId: string | null;
  preferences: Pick<Preferences, "notifMaster" | "notifKeywords" | "mentionsOnlyChats">;
}

const hasKeyword = (lowerText: string, keywords: readonly string[]): boolean =>
  keywords
    .map((keyword) => keyword.trim().toLowerCase())
    .some((keyword) => keyword !== "" && lowerText.includes(keyword));

function mentions(lowerText: string, name: string): boolean {
  const lowerName = name.trim().toLowerCase();
  return lowerName !== "" && lowerText.includes(`@${lowerName}`);
}

/** A keyword is heard through everything but the open chat. */
export function isWorthNotifying(arrival: Arrival): boolean {
  const { chatId, isMuted, ownName, openChatId, preferences } = arrival;
  const lowerText = arrival.text.toLowerCase();
  if (openChatId === chatId) return false;
  // Must stand before the next check, or a keyword couldn't get through a muted chat.
  if (hasKeyword(lowerText, preferences.notifKeywords)) return true;
  if (!preferences.notifMaster || isMuted) return false;
  // In a chat that isn't limited to mentions, everything that has come this far notifies.
  return !preferences.mentionsOnlyChats.includes(chatId) || mentions(lowerText, ownName);
}
