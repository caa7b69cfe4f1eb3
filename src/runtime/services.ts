import { type Hook, hook } from "./hook";

/**
 * What the core asks of the layers above it: the interface, notifications and calls. Each owner
 * registers its function when it loads.
 */

export interface AlertButton {
  text: string;
  style?: "default" | "cancel" | "destructive";
  onPress?: () => void;
}

export type Translate = (
  key: string,
  options?: { defaultValue?: string; [placeholder: string]: string | number | undefined },
) => string;

const nothing = (): void => {};
const nothingLater = async (): Promise<void> => {};

// The interface
export const t: Hook<Translate> = hook<Translate>((key, options) => options?.defaultValue ?? key);
export const themedAlert =
  hook<(title: string, message?: string, buttons?: AlertButton[]) => void>(nothing);
export const resolveActiveLocale = hook<() => Promise<"en" | "it" | "es">>(async () => "en");

// Notifications
export const getActiveChatNotificationId = hook<() => string | null>(() => null);
export const syncAppBadge = hook<() => Promise<void>>(nothingLater);
export const dismissNotificationsForChat = hook<(chatId: string) => Promise<void>>(nothingLater);
export const showIncomingNotification =
  hook<
    (
      senderId: string,
      senderLabel: string,
      text: string,
      isGroup: boolean,
      groupName?: string,
      groupId?: string,
    ) => Promise<void>
  >(nothingLater);
export const disableUnifiedPush = hook<() => Promise<void>>(nothingLater);
export const clearNotifyShare = hook<() => Promise<void>>(nothingLater);

// Calls
export const endCall = hook<(reason: string) => void>(nothing);
export const fetchTurnConfig =
  hook<(orvelId: string, relayOnly: boolean) => Promise<unknown>>(nothingLater);
export const startCallWakeService = hook<() => void>(nothing);
export const stopCallWakeService = hook<() => void>(nothing);
export const dispatchSealedCallSignal =
  hook<(senderId: string, text: string) => Promise<void>>(nothingLater);
