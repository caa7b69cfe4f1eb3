import type { Locale } from "@/types/locale";
import type { Message } from "@/types/message";
import { type Hook, hook } from "./hook";

/** What the core asks of the layers above it: the interface, notifications and calls. */

export interface AlertButton {
  text: string;
  style?: "default" | "cancel" | "destructive";
  onPress?: () => void;
  /** In place of `onPress`: the alert stays, and shows that it works, until this ends. */
  work?: () => Promise<unknown>;
}

export type Translate = (
  key: string,
  options?: { [placeholder: string]: string | number | undefined },
) => string;

export interface LocalNotification {
  channel: string;
  title: string;
  body: string;
  data: Record<string, unknown>;
}

const nothing = (): void => {};
const nothingLater = async (): Promise<void> => {};

/** For a task that the system starts without a screen. False: the app can't work now. */
export const startForTask = hook<() => Promise<boolean>>(async () => false);

// The interface
export const translate: Hook<Translate> = hook<Translate>((key) => key);
/** In the user's language even where no screen has ever been shown. */
export const translateOffScreen = hook<
  (key: string, values: Record<string, string>) => Promise<string>
>(async (key, values) => translate(key, values));
export const showAlert =
  hook<(title: string, message?: string, buttons?: AlertButton[]) => void>(nothing);
export const userLocale = hook<() => Promise<Locale>>(async () => "en");

// Notifications
export const getActiveChatNotificationId = hook<() => string | null>(() => null);
export const syncAppBadge = hook<() => Promise<void>>(nothingLater);
export const dismissNotificationsForChat = hook<(chatId: string) => Promise<void>>(nothingLater);
/** Of somebody who was blocked. */
export const dismissNotificationsFrom = hook<(orvelId: string) => Promise<void>>(nothingLater);
/** For those whose message was deleted, or has expired. */
export const dismissNotificationsOfGone = hook<() => Promise<void>>(nothingLater);
export interface IncomingText {
  /** As it came, markers included. */
  text: string;
  /** As it is stored. */
  message: Pick<Message, "id" | "expiresAt">;
}
/** Of texts that one person has sent together, to the user alone or to a group. */
export const showIncomingNotifications =
  hook<
    (
      senderId: string,
      senderLabel: string,
      texts: readonly IncomingText[],
      group?: { id: string; name: string } | null,
    ) => Promise<void>
  >(nothingLater);
/** Gives whether it was posted. */
export const postLocalNotification = hook<(notification: LocalNotification) => Promise<boolean>>(
  async () => false,
);
/** While the app is disguised, a notification says nothing of it: `neutralContent` has the words. */
export const isDisguiseActive = hook<() => boolean>(() => false);
export const neutralContent = hook<(kind: "update") => Promise<{ title: string; body: string }>>(
  async () => ({ title: "", body: "" }),
);
export const registerForPush = hook<() => Promise<unknown>>(nothingLater);
export const disableUnifiedPush = hook<() => Promise<void>>(nothingLater);
export const clearNotifyShare = hook<() => Promise<void>>(nothingLater);

// Calls
/** The relay can't ring the one who is called. */
export const noteCalleeOffline = hook<() => void>(nothing);
export const renewTurnConfig =
  hook<(orvelId: string, relayOnly: boolean) => Promise<unknown>>(nothingLater);
/** While the profile is there to say so, and to write it down. Never fails. */
export const endCalls = hook<() => Promise<void>>(nothingLater);
/** While the contact is there to be told. Never fails. */
export const endCallWith = hook<(orvelId: string) => Promise<void>>(nothingLater);
/** Null where the platform has no such token. */
export const getVoipTokenForUnregister = hook<() => Promise<string | null>>(async () => null);
export const startCallWakeService = hook<() => void>(nothing);
export const stopCallWakeService = hook<() => void>(nothing);
/** Its notification says less while the app is disguised. */
export const syncCallWakeLabels = hook<() => Promise<void>>(nothingLater);
export const dispatchSealedCallSignal =
  hook<(senderId: string, text: string, expiresAt: number | null) => Promise<void>>(nothingLater);
/** From its notification. Gives whether the call rings now; one that doesn't yet is dealt with then. */
export const settleCall = hook<
  (action: "accept" | "decline", call: { callId?: string; callerId?: string }) => boolean
>(() => false);
/** Where somebody talks in the group at present, and once nothing lies over the app. */
export const joinGroupCall = hook<(groupId: string) => void>(nothing);
/** To the relay socket as soon as there is one, so that a call can ring. */
export const attachCallHandlers = hook<() => void>(nothing);
