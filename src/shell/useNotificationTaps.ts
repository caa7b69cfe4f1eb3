/*
 * Opens the chat, group or channel that a tapped notification points to. The handler is registered
 * only while the user is in the app, and taken away when that ends.
 */
import { useEffect } from "react";
import { setNotificationOpenChatHandler } from "@/notifications/push";
import type { NotificationOpenTarget } from "@/notifications/push/data";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { reset } from "./navigation";

function openTarget(target: NotificationOpenTarget): void {
  if ("channelId" in target) reset({ name: "channelFeed", channelId: target.channelId });
  else if ("groupId" in target) {
    // Groups and contacts are looked up at the time of the tap; one that isn't found opens
    // nothing. A channel needs only its id.
    const group = useGroups.getState().groups.find(({ id }) => id === target.groupId);
    if (group) reset({ name: "groupChat", group });
  } else {
    const contact = useContacts.getState().get(target.orvelId);
    if (contact) reset({ name: "chat", contact });
  }
}

/** A tap that comes earlier, such as the one that started the app, waits. */
export function useNotificationTaps(isInApp: boolean): void {
  useEffect(() => {
    if (!isInApp) return;
    setNotificationOpenChatHandler(openTarget);
    return () => setNotificationOpenChatHandler(null);
  }, [isInApp]);
}
