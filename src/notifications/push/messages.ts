import { getContact } from "@/db/local";
import i18n, { resolveActiveLocale } from "@/i18n";
import { notifications } from "@/platform/notifications";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { isDisguiseActive, neutralContent } from "../disguise";
import { isChatMutedNow, isContactMutedNow } from "../muteRules";
import { groupPreviewLabel, previewLabel } from "../previewLabel";
import { MESSAGE_SOUND } from "./channels";
import { chatIdOf, type NotificationData, parseNotificationData } from "./data";
import { isWorthNotifying } from "./messageRules";
import { idsInOrder, keepNewest } from "./newest";
import { isOfActiveProfile, notify } from "./notify";
import { getActiveChatNotificationId } from "./openChat";

/** Ends the text of every message, shown or not. */
export const E2EE_SUFFIX = " ● E2EE";

const MAX_OF_CHAT = 5;
const ID_START = "message ";

interface Incoming {
  senderId: string;
  senderName: string;
  text: string;
  /** Null for a message from one person. */
  group: { id: string; name: string } | null;
}

/** By the chat's mute, or by the one that is stored with the contact itself. */
export async function isPersonMuted(orvelId: string): Promise<boolean> {
  const now = Date.now();
  if (isChatMutedNow(usePreferences.getState(), orvelId, now)) return true;
  return isContactMutedNow(await getContact(orvelId).catch(() => null), now);
}

async function contentOf({ senderName, text, group }: Incoming) {
  if (isDisguiseActive()) return neutralContent("message");
  const translate = i18n.getFixedT(await resolveActiveLocale());
  if (!usePreferences.getState().notifPreview) {
    const key = group ? "notif.groupNewMessage" : "notif.newMessage";
    return { title: "Corvane", body: translate(key) + E2EE_SUFFIX };
  }
  const label = (group ? groupPreviewLabel : previewLabel)(text, translate) + E2EE_SUFFIX;
  return group?.name
    ? { title: `Corvane · ${group.name}`, body: `${senderName}: ${label}` }
    : { title: `Corvane · ${senderName}`, body: label };
}

/** Oldest first. Of many, only the newest are shown. */
async function showMessages(texts: readonly string[], chat: Omit<Incoming, "text">): Promise<void> {
  const { senderId, group } = chat;
  const chatId = group?.id ?? senderId;
  await notify(async () => {
    const preferences = usePreferences.getState();
    const isMuted = group
      ? isChatMutedNow(preferences, chatId, Date.now())
      : await isPersonMuted(senderId);
    const ownName = useIdentity.getState().displayName;
    const openChatId = getActiveChatNotificationId();
    const facts = { chatId, isMuted, ownName, openChatId, preferences };
    const shown = texts.filter((text) => isWorthNotifying({ text, ...facts })).slice(-MAX_OF_CHAT);
    const ids = await idsInOrder(ID_START, shown.length);
    const data: NotificationData = { fromOrvelId: senderId, isGroup: group !== null };
    return Promise.all(
      shown.map(async (text, i) => ({
        id: ids[i],
        ...(await contentOf({ ...chat, text })),
        data: group ? { ...data, groupId: group.id } : data,
        channel: "corvane-messages",
        category: "corvane-message",
        sound: preferences.notifSound ? MESSAGE_SOUND : null,
      })),
    );
  });
  const isOfChat = (data: NotificationData) => chatIdOf(data) === chatId && isOfActiveProfile(data);
  await keepNewest(ID_START, MAX_OF_CHAT, isOfChat);
}

/** Of a text as it came, markers included. */
export const showIncomingNotification = (
  senderId: string,
  senderName: string,
  text: string,
  isGroup: boolean,
  groupName = "",
  groupId = "",
): Promise<void> =>
  showIncomingNotifications(
    senderId,
    senderName,
    [text],
    isGroup ? { id: groupId, name: groupName } : null,
  );

/** Of texts that one person has sent together, to the user alone or to a group. */
export const showIncomingNotifications = (
  senderId: string,
  senderName: string,
  texts: readonly string[],
  group: Incoming["group"] = null,
): Promise<void> => showMessages(texts, { senderId, senderName, group });

/** Also its missed calls. */
export async function dismissNotificationsForChat(chatId: string): Promise<void> {
  const shown = await notifications.shown().catch(() => []);
  const ofChat = shown
    .map(({ id, data }) => ({ id, data: parseNotificationData(data) }))
    .filter(({ data }) => chatIdOf(data) === chatId && isOfActiveProfile(data));
  await Promise.allSettled(ofChat.map(({ id }) => notifications.dismiss(id)));
}
