import { notifications } from "@/platform/notifications";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { isNumber } from "@/utils/json";

export const totalUnreadFrom = (counts: Readonly<Record<string, unknown>> | null | undefined) =>
  Object.values(counts ?? {}).reduce<number>(
    (total, count) => (isNumber(count) && count > 0 ? total + count : total),
    0,
  );

/** Never fails. */
export async function syncAppBadge(): Promise<void> {
  const { notifBadge } = usePreferences.getState();
  const count = notifBadge ? totalUnreadFrom(useMessages.getState().unreadCounts) : 0;
  await notifications.setBadge(count).catch(() => {});
}
