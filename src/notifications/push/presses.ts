/*
 * Carries out what a press on a notification or one of its buttons asks for. It enters through
 * `takePress`, which parses the data, waits for the identity, checks the profile and loads the
 * stores before it picks a handler: the button's own, or `open` for a plain tap. Handlers that
 * need the relay start a connection without waiting for it. The shown profile can change during
 * these waits, so `takePress` starts over when that happened while the stores were loading.
 */
import type { Identity } from "@/crypto/identity";
import { getMessage } from "@/db/local";
import { notifications } from "@/platform/notifications";
import type { NotificationPress } from "@/platform/notifications/types";
import { untilState } from "@/platform/time/untilState";
import { joinGroupCall, settleCall } from "@/runtime/services";
import { connectIfPossible } from "@/socket/client";
import { sendToGroup } from "@/socket/groups/send";
import { isConnected } from "@/socket/relaySocket";
import { sendText } from "@/socket/sendText";
import { typedText } from "@/socket/typedText";
import { findContact, isAccepted } from "@/store/contacts";
import { loadProfileStores } from "@/store/identity/profileStores";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { isDuress, rememberShownData } from "@/store/shownData";
import { isDisguiseActive } from "../disguise";
import { loadedIdentity } from "../loadedIdentity";
import { dismissIncomingCallNotification } from "./calls";
import type { ButtonId } from "./channels";
import {
  chatIdOf,
  type NotificationData,
  parseNotificationData,
  resolveNotificationOpenTarget,
} from "./data";
import { isOfActiveProfile } from "./notify";
import { openTarget } from "./openTarget";
import { showUnsentReply } from "./unsentReply";

/** A first connection through Tor can take as long. */
const REPLY_LIMIT_MS = 90_000;

function goOnline(identity: Identity): void {
  if (!isConnected()) connectIfPossible(identity);
}

/** The phone may end the process of a closed app as soon as this is over. */
const untilSent = (chatId: string): Promise<unknown> =>
  untilState(
    useMessages,
    ({ byChat }) => !byChat[chatId]?.some(({ deliveryStatus }) => deliveryStatus === "pending"),
    REPLY_LIMIT_MS,
  );

/** Fails when it can't be sent, or would go to somebody whom the user hasn't accepted. */
async function sendReply(
  identity: Identity,
  chatId: string,
  text: string,
  isGroup = false,
): Promise<void> {
  if (isGroup) return sendToGroup(identity, chatId, text);
  const contact = await findContact(chatId);
  // A contact may have been removed or not yet accepted since the notification came, so this is
  // looked up at the time of the reply.
  if (!contact || !isAccepted(contact)) throw new Error("no accepted contact");
  await sendText({ identity, contact, text });
}

type Handler = (
  identity: Identity,
  press: NotificationPress,
  data: NotificationData,
) => Promise<void> | void;

/** Then whoever answers has read it. What disappears is shown without its words. */
async function showsText({ messageId }: NotificationData): Promise<boolean> {
  // The same conditions under which `contentOf` in `messages.ts` leaves the words out. A
  // notification without a `messageId`, or whose message is no longer found, counts as shown with
  // its words.
  if (!usePreferences.getState().notifPreview || isDisguiseActive()) return false;
  return !(messageId && (await getMessage(messageId))?.expiresAt);
}

const reply: Handler = async (identity, press, data) => {
  const text = typedText(press.text?.trim() ?? "");
  const chatId = chatIdOf(data);
  // A reply of nothing but spaces is trimmed to an empty text and ends here, with the notification
  // left as it is.
  if (!text || !chatId) return;
  goOnline(identity);
  try {
    await sendReply(identity, chatId, text, data.isGroup);
  } catch {
    // Must return: the notice reuses the id of the answered notification, and the dismissal below
    // would take it away again.
    return showUnsentReply(press, data);
  }
  const { markRead } = useMessages.getState();
  // Outside the `try` above, and with its own catches: the reply has been handed over by now, so a
  // failure here must not be reported as an unsent reply. In doubt the chat stays unread.
  if (await showsText(data).catch(() => false)) await markRead(chatId).catch(() => {});
  // Before the wait, which can last 90 seconds: the answered notification goes at once.
  await notifications.dismiss(press.notificationId);
  await untilSent(chatId);
};

const markRead: Handler = async (_, { notificationId }, data) => {
  const chatId = chatIdOf(data);
  if (!chatId) return;
  await useMessages.getState().markRead(chatId);
  await notifications.dismiss(notificationId);
};

const takeCallAction =
  (action: "accept" | "decline"): Handler =>
  (identity, _, { callId, fromOrvelId }) => {
    // Not awaited, so that the answer to the call isn't held up by it.
    if (callId) void dismissIncomingCallNotification(callId);
    if (!settleCall(action, { callId, callerId: fromOrvelId })) goOnline(identity);
  };

const open: Handler = (identity, _, data) => {
  // A call is known by its `type`, or by the `kind` of the wake-up that announced it. A tap on an
  // ordinary message doesn't connect from here.
  const isOfCall = data.type === "call" || data.kind === "call_wakeup";
  if (isOfCall || data.type === "group_call_channel") goOnline(identity);
  // A plain tap on a group call joins it too, which is why `JOIN_GROUPCALL` can share this
  // handler.
  if (data.type === "group_call_channel" && data.groupId) joinGroupCall(data.groupId);
  openTarget(resolveNotificationOpenTarget(data));
};

/**
 * The `Record` makes the compiler ask for a handler whenever a `ButtonId` is added.
 */
const BUTTONS: Record<ButtonId, Handler> = {
  REPLY: reply,
  MARK_READ: markRead,
  ACCEPT_CALL: takeCallAction("accept"),
  DECLINE_CALL: takeCallAction("decline"),
  JOIN_GROUPCALL: open,
  DISMISS_GROUPCALL: (_, { notificationId }) => notifications.dismiss(notificationId),
};

/**
 * Own keys only: an inherited name such as "toString" is no button. `takePress` treats an unknown
 * id like a plain tap.
 */
const isButton = (id: string): id is ButtonId => Object.hasOwn(BUTTONS, id);

/** What the user asks for by pressing a notification, or one of its buttons. */
export async function takePress(press: NotificationPress): Promise<void> {
  const data = parseNotificationData(press.data);
  const identity = await loadedIdentity();
  if (isDuress()) return;
  // Without an identity, or with another profile open, nothing is carried out. Only a reply gets
  // an answer, since the user typed something that would otherwise vanish without a word.
  if (!identity || !isOfActiveProfile(data)) {
    return press.button === "REPLY" ? showUnsentReply(press, data) : undefined;
  }
  const isStillShown = rememberShownData();
  await loadProfileStores(); // a reply follows the chat's timer, and a tap finds its contact
  // Starts over instead of going on, because `identity` and the checks above belong to what was
  // shown before. In the decoy the second round ends at `isDuress()`.
  if (!isStillShown()) return takePress(press); // by now the decoy may be open
  const { button } = press;
  const handle = button !== null && isButton(button) ? BUTTONS[button] : open;
  await handle(identity, press, data);
}
