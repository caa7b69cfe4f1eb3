import { findReadable, getContact, guardProfile } from "@/db/local";
import i18n, { resolveActiveLocale } from "@/i18n";
import { notifications } from "@/platform/notifications";
import { later } from "@/platform/time/pause";
import type { IncomingText } from "@/runtime/services";
import { isAccepted } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { isDisguiseActive, neutralContent } from "../disguise";
import { isChatMutedNow, isContactMutedNow } from "../muteRules";
import { groupPreviewLabel, previewLabel } from "../previewLabel";
import { MESSAGE_SOUND } from "./channels";
import { chatIdOf, type NotificationData, parseNotificationData } from "./data";
import { dismissWhere } from "./dismissal";
import { isWorthNotifying } from "./messageRules";
import { idsInOrder, keepNewest } from "./newest";
import { isOfActiveProfile, notify, SHOWN_LATE_MS } from "./notify";
import { getActiveChatNotificationId } from "./openChat";

/** Ends the text of every message, shown or not. */
export const E2EE_SUFFIX = " ● E2EE";

const MAX_OF_CHAT = 5;
const ID_START = "message ";

interface Chat {
  senderName: string;
  /** Null for messages from one person. */
  group: { id: string; name: string } | null;
}

/** By the chat's mute, or by the one that is stored with the contact itself. */
export async function isPersonMuted(orvelId: string): Promise<boolean> {
  const now = Date.now();
  if (isChatMutedNow(usePreferences.getState(), orvelId, now)) return true;
  return isContactMutedNow(await getContact(orvelId).catch(() => null), now);
}

/** By its words alone nobody can tell a stranger's from a friend's: an answer would go astray. */
async function hasButtons(senderId: string, isGroup: boolean): Promise<boolean> {
  if (isGroup) return true;
  const contact = await getContact(senderId).catch(() => null);
  return contact !== null && isAccepted(contact);
}

async function contentOf({ text, message }: IncomingText, { senderName, group }: Chat) {
  if (isDisguiseActive()) return neutralContent("message");
  const translate = i18n.getFixedT(await resolveActiveLocale());
  const wordless = translate(group ? "notif.groupNewMessage" : "notif.newMessage") + E2EE_SUFFIX;
  if (!usePreferences.getState().notifPreview) return { title: "Corvane", body: wordless };
  const title = `Corvane · ${group?.name || senderName}`;
  // Nothing takes it away while the app sleeps: the words would outlast their time.
  if (message.expiresAt) return { title, body: wordless };
  const label = (group ? groupPreviewLabel : previewLabel)(text, translate) + E2EE_SUFFIX;
  return { title, body: group?.name ? `${senderName}: ${label}` : label };
}

/** Oldest first. Of many, only the newest are shown. */
export async function showIncomingNotifications(
  senderId: string,
  senderName: string,
  texts: readonly IncomingText[],
  group: Chat["group"] = null,
): Promise<void> {
  const chatId = group?.id ?? senderId;
  await notify(async () => {
    const preferences = usePreferences.getState();
    const isMuted = group
      ? isChatMutedNow(preferences, chatId, Date.now())
      : await isPersonMuted(senderId);
    const ownName = useIdentity.getState().displayName;
    const openChatId = getActiveChatNotificationId();
    const facts = { chatId, isMuted, ownName, openChatId, preferences };
    const shown = texts
      .filter(({ text }) => isWorthNotifying({ text, ...facts }))
      .slice(-MAX_OF_CHAT);
    const ids = await idsInOrder(ID_START, shown.length);
    const category = (await hasButtons(senderId, group !== null)) ? "corvane-message" : undefined;
    const data: NotificationData = {
      fromOrvelId: senderId,
      isGroup: group !== null,
      ...(group && { groupId: group.id }),
    };
    return Promise.all(
      shown.map(async (one, i) => ({
        id: ids[i],
        ...(await contentOf(one, { senderName, group })),
        data: { ...data, messageId: one.message.id },
        channel: "corvane-messages",
        category,
        sound: preferences.notifSound ? MESSAGE_SOUND : null,
      })),
    );
  });
  const isOfChat = (data: NotificationData) => chatIdOf(data) === chatId && isOfActiveProfile(data);
  await keepNewest(ID_START, MAX_OF_CHAT, isOfChat);
  const dismissOutdated = async () => {
    if (getActiveChatNotificationId() === chatId) await dismissNotificationsForChat(chatId);
    await dismissNotificationsOfGone(); // deleted since it was stored
  };
  later(SHOWN_LATE_MS, () => void dismissOutdated().catch(() => {}));
  await dismissOutdated();
}

/** Also its missed calls. */
export const dismissNotificationsForChat = (chatId: string): Promise<void> =>
  dismissWhere((data) => chatIdOf(data) === chatId && isOfActiveProfile(data));

/** For messages that were deleted, or have expired: nothing of them stays on the lock screen. */
export async function dismissNotificationsOfGone(): Promise<void> {
  const checkProfile = guardProfile();
  try {
    const shown = (await notifications.shown()).flatMap(({ id, data }) => {
      const { messageId, ...rest } = parseNotificationData(data);
      return messageId && isOfActiveProfile(rest) ? [{ id, messageId }] : [];
    });
    if (shown.length === 0) return;
    const left = new Set(await findReadable(shown.map(({ messageId }) => messageId)));
    checkProfile();
    const gone = shown.filter(({ messageId }) => !left.has(messageId));
    await Promise.allSettled(gone.map(({ id }) => notifications.dismiss(id)));
  } catch {} // asked again with the next one that goes
}
