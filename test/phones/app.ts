import { encryptAndUploadAll, type PickedItem, resolveMedia } from "@/crypto/media";
import { randomUuid } from "@/crypto/uuid";
import { loadMessagesByChat } from "@/db/local";
import { files } from "@/platform/files";
import { buildMultiPayload } from "@/socket/bodyMarkers";
import { sendReadReceipts } from "@/socket/controlMessages";
import { markSendFailedIfNotQueued, retryFailedMessage } from "@/socket/outbox";
import { sendMessage } from "@/socket/send";
import { useConnection } from "@/store/connection";
import { findContact, useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { useProfiles } from "@/store/profiles";
import { fromB64 } from "@/utils/encoding";
import { pause } from "@/utils/pause";

// What tests can call in a phone: the functions that the screens call.

/** A store's actions, and its values as they are at the moment of the call. */
const live = <State extends object>(store: { getState(): State }): State =>
  new Proxy({} as State, { get: (_, key) => store.getState()[key as keyof State] });

export const connection = live(useConnection);
export const contacts = live(useContacts);
export const identity = live(useIdentity);
export const messages = live(useMessages);
export const preferences = live(usePreferences);
export const profiles = live(useProfiles);

export * as db from "@/db/local";
export * as homeRelay from "@/net/homeRelay";
export * as mailbox from "@/net/mailboxId";
export { BG_NOTIFICATION_TASK } from "@/notifications/backgroundReconnect";
export * as push from "@/notifications/push";
export { startTask } from "@/platform/backgroundTasks/index.node";
export { bootPlatform } from "@/platform/boot";
// The phone's own side of the app.
export { copyElsewhere, paste } from "@/platform/clipboard/index.node";
export { setFault } from "@/platform/faults";
export { files } from "@/platform/files";
export { setLauncherIcon } from "@/platform/launcherIcon/index.node";
export { pressNotification } from "@/platform/notifications/index.node";
export { secureStore } from "@/platform/secureStore";
export { setTorTroubles } from "@/platform/tor/troubles";
export * as client from "@/socket/client";
export { isMailboxAuthed } from "@/socket/mailboxSocket";
export * as outbox from "@/socket/outbox";
export { boot } from "@/start/boot";
export { copySensitiveText } from "@/utils/clipboard";

/** As the lock screen does for the duress PIN, and then for the real one, on a slow phone. */
export async function setDuress(duressActive: boolean): Promise<void> {
  usePreferences.setState({ duressActive });
  await usePreferences.getState().hydrate();
  await pause(300);
  await useIdentity.getState().hydrate();
  await useContacts.getState().hydrate();
  useMessages.setState({ byChat: {}, loadedChats: {}, previews: {}, pinnedMsg: {}, drafts: {} });
  await useMessages.getState().loadChatList();
}

async function recipient(orvelId: string) {
  const { identity } = useIdentity.getState();
  const contact = await findContact(orvelId);
  if (!identity || !contact) throw new Error(`no identity, or no contact ${orvelId}`);
  const recipientPublicKey = fromB64(contact.publicKeyB64);
  return { identity, recipientOrvelId: orvelId, recipientPublicKey, messageId: randomUuid() };
}

/** As the chat screen sends a text. Gives the message's id; fails when the first attempt does. */
export async function write(orvelId: string, text: string): Promise<string> {
  const message = await recipient(orvelId);
  await sendMessage({ ...message, plaintext: text });
  return message.messageId;
}

/** As the chat screen sends pictures, videos, voice notes and files, in one message. */
export async function sendMedia(orvelId: string, items: readonly PickedItem[]): Promise<void> {
  const { append, setAttachments } = useMessages.getState();
  const message = await recipient(orvelId);
  const bubble = { id: message.messageId, chatId: orvelId, body: "", createdAt: Date.now() };
  await append({ ...bubble, direction: "out", deliveryStatus: "pending" });
  try {
    const attachments = await encryptAndUploadAll(items);
    await setAttachments(orvelId, bubble.id, attachments);
    const plaintext = buildMultiPayload(attachments, "");
    await sendMessage({ ...message, plaintext, skipLocalAppend: true });
  } catch (error) {
    await markSendFailedIfNotQueued(orvelId, bubble.id);
    throw error;
  }
}

/** The content of every attachment in a chat, oldest first; null for what doesn't open. */
export async function openMedia(chatId: string): Promise<(Uint8Array | null)[]> {
  const attachments = (await loadMessagesByChat(chatId)).flatMap((one) => one.attachments ?? []);
  return Promise.all(
    attachments.map(async ({ uri }) => {
      const path = await resolveMedia(uri);
      return path === null ? null : files.readBytes(path);
    }),
  );
}

/** As the chat screen does when it is opened. */
export async function openChat(chatId: string): Promise<void> {
  const { loadChat, markRead } = useMessages.getState();
  const received = (await loadChat(chatId)).filter(({ direction }) => direction === "in");
  await markRead(chatId);
  if (!usePreferences.getState().readReceipts) return;
  sendReadReceipts(
    chatId,
    received.map(({ id }) => id),
  );
}

/** As someone does who scrolls through a chat and taps on every message that has failed. */
export async function retryFailed(chatId: string): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  const { loadChat, loadOlder } = useMessages.getState();
  await loadChat(chatId);
  while (useMessages.getState().hasOlder[chatId]) await loadOlder(chatId);
  for (const { id, deliveryStatus } of useMessages.getState().byChat[chatId] ?? []) {
    if (deliveryStatus === "failed") await retryFailedMessage(identity, chatId, id);
  }
}

/** Ends when a chat's newest message is this one. */
export const isNewest = (chatId: string, text: string): Promise<void> =>
  new Promise((resolve) => {
    const isThere = () => useMessages.getState().previews[chatId]?.body === text;
    if (isThere()) return resolve(); // the message can be faster than the call
    const stop = useMessages.subscribe(() => {
      if (!isThere()) return;
      stop();
      resolve();
    });
  });

/** What stands in a chat, oldest first. */
export const texts = async (chatId: string): Promise<string[]> =>
  (await loadMessagesByChat(chatId)).map(({ body }) => body);
