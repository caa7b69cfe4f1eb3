import { appState } from "@/platform/appState";

let openId: string | null = null;

/** The chat, group or channel whose screen is shown. */
export function setActiveChatNotificationId(id: string | null): void {
  openId = id;
}

/** It raises no notifications, and its messages count as read. Nobody reads while the app is away. */
export const getActiveChatNotificationId = (): string | null =>
  appState.current() === "active" ? openId : null;
