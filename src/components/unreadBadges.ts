const GROUP_CHAT_PREFIX = "group_";
const HIGHEST_SHOWN = 99;

/** The unread messages of the one-to-one chats, or of the group chats. */
export function unreadTotal(unreadCounts: Record<string, number>, groups: boolean): number {
  let total = 0;
  for (const [chatId, count] of Object.entries(unreadCounts)) {
    if (count > 0 && chatId.startsWith(GROUP_CHAT_PREFIX) === groups) total += count;
  }
  return total;
}

export function badgeText(count: number): string | null {
  if (count <= 0) return null;
  return count > HIGHEST_SHOWN ? `${HIGHEST_SHOWN}+` : String(count);
}
