/*
 * Tells the user that a reply wasn't sent, in neutral words under the disguise.
 */
import { tAsync } from "@/i18n";
import type { NotificationPress } from "@/platform/notifications/types";
import { isDisguiseActive, neutralContent } from "../disguise";
import type { NotificationData } from "./data";
import { isOfActiveProfile, notify } from "./notify";

/** Takes the place of the notification that was answered, and opens the same chat. */
export const showUnsentReply = (
  { notificationId }: NotificationPress,
  data: NotificationData,
): Promise<void> =>
  notify(async () => {
    // `messageId` is left out, so the notice stays when the message is deleted. Another profile's
    // ids are dropped below, because `post` marks the data with the active profile.
    const { fromOrvelId, isGroup, groupId } = data;
    return {
      id: notificationId,
      ...(isDisguiseActive()
        ? await neutralContent("alert")
        : { title: "Corvane", body: await tAsync("notif.replyNotSent") }),
      data: isOfActiveProfile(data) ? { fromOrvelId, isGroup, groupId } : {},
      channel: "corvane-messages",
    };
  });
