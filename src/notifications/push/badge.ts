/*
 * Sums the unread counts of all chats and puts the total on the app's icon.
 */
import { notifications } from "@/platform/notifications";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { isNumber } from "@/utils/json";
import { isSilent } from "./notify";

/**
 * Negative counts are skipped, not subtracted: 2, 3 and -1 give 5.
 */
export const totalUnreadFrom = (counts: Readonly<Record<string, unknown>> | null | undefined) =>
  Object.values(counts ?? {}).reduce<number>(
    (total, count) => (isNumber(count) && count > 0 ? total + count : total),
    0,
  );

/** Never fails. */
export async function syncAppBadge(): Promise<void> {
  const isHidden = await isSilent();
  const { notifBadge } = usePreferences.getState();
  const isShown = notifBadge && !isHidden;
  // Zero is sent too, so that an older number doesn't stay.
  const count = isShown ? totalUnreadFrom(useMessages.getState().unreadCounts) : 0;
  await notifications.setBadge(count).catch(() => {});
}
