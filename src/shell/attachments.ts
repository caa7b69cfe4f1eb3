/*
 * Takes what was picked or written on the screens above a chat and sends it there. Single files go
 * out at once, while several pass through the multiPreview page and come back to sendPreviewed.
 * Before anything is picked, shared or sent from the preview, refusedByZeroTrust is asked, and a
 * refusal ends the step with its page still open. Trimmed videos take another way: they wait in
 * the message store, and two subscriptions, started by importing this module, send them on.
 */
import { attachmentTypeOf } from "@/crypto/media";
import { isPickerBusy } from "@/platform/pickers/picking";
import type { PickedFile } from "@/platform/pickers/types";
import { translate } from "@/runtime/services";
import {
  type Conversation,
  sendToConversation,
  withContact,
  withGroup,
} from "@/screens/chats/chat/conversation";
import type { MultiPreviewAsset } from "@/screens/media/pickedMedia";
import { pickFiles } from "@/screens/media/pickFiles";
import { refusedByZeroTrust, sendAndTell } from "@/screens/media/sendAndTell";
import { namesOf } from "@/socket/bodyMarkers";
import { type MediaDraft, sendMedia } from "@/socket/sendMedia";
import { useContacts, zeroTrustBlocks } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import type { MessageAttachment } from "@/types/message";
import { pop, push } from "./navigation";

/** What is sent to a chat from the screens above it. */

const nameOf = ({ name }: PickedFile): string => name || translate("multiPreview.file");

/**
 * Without an identity nothing is sent and nothing is told.
 */
async function send({ chatId }: Conversation, draft: MediaDraft): Promise<void> {
  const { identity } = useIdentity.getState();
  if (identity) await sendAndTell(() => sendMedia({ identity, chatId, draft }));
}

/** One file is sent at once, several are shown before. */
export async function handleFilePick(
  conversation: Conversation,
  onSeveral: (documents: PickedFile[]) => void,
): Promise<void> {
  // Asked before the picker opens, so that nobody chooses files which then can't be sent.
  if (isPickerBusy() || refusedByZeroTrust(conversation.chatId)) return; // pressed twice
  const documents = await pickFiles();
  // Undefined when the picker was left without a choice. So no file ends here quietly, one is
  // sent, and two or more go to onSeveral.
  const [file] = documents;
  if (documents.length > 1) return onSeveral(documents);
  if (!file) return;
  await send(conversation, { type: "file", body: nameOf(file), mediaUri: file.uri });
}

export async function handleMultipleImages(
  conversation: Conversation,
  images: readonly PickedFile[],
  caption = "",
): Promise<void> {
  const attachments = images.map(({ uri, width, height }): MessageAttachment => {
    return { type: "image", uri, mimeType: "image/jpeg", width, height };
  });
  await send(conversation, { type: "image", body: caption, attachments });
}

export async function handleMultipleFiles(
  conversation: Conversation,
  documents: readonly PickedFile[],
  caption = "",
): Promise<void> {
  // The type is worked out for each file, so one message of documents can hold images too.
  const attachments = documents.map((file): MessageAttachment => {
    const { uri, mimeType } = file;
    const fileName = nameOf(file);
    return { type: attachmentTypeOf({ type: mimeType, fileName }), uri, fileName, mimeType };
  });
  // Without a caption the names of the files become the text, as in "a.pdf, b.png".
  await send(conversation, { type: "file", body: caption || namesOf(attachments), attachments });
}

export function previewSeveral(
  conversation: Conversation,
  kind: MultiPreviewAsset["kind"],
  picked: readonly PickedFile[],
): void {
  const assets = picked.map((asset) => ({ kind, asset }));
  // The attach sheet goes first, so the preview takes its place and leaving the preview leads back
  // to the chat.
  pop();
  push({ name: "multiPreview", conversation, assets });
}

/** False when nothing may be sent now. */
export function sendPreviewed(
  conversation: Conversation,
  assets: readonly MultiPreviewAsset[],
  caption: string,
): boolean {
  // Before pop, so a refusal keeps the preview open with its choice and caption.
  if (refusedByZeroTrust(conversation.chatId)) return false;
  pop();
  const of = (wanted: MultiPreviewAsset["kind"]) =>
    assets.filter(({ kind }) => kind === wanted).map(({ asset }) => asset);
  const [images, documents] = [of("image"), of("file")];
  // Images and documents go as separate messages, each with the caption: two images and one
  // document make two messages. Neither is waited for, so true means that sending has begun and
  // not that it has worked.
  if (images.length > 0) void handleMultipleImages(conversation, images, caption);
  if (documents.length > 0) void handleMultipleFiles(conversation, documents, caption);
  return true;
}

/** Without the nickname, which nobody else is to know. */
const cardOf = ({ orvelId, profileName }: Contact): string =>
  `[contact:${profileName || orvelId}:${orvelId}]`;

export async function shareContact(conversation: Conversation, shared: Contact): Promise<void> {
  const { identity } = useIdentity.getState();
  // Only after both checks is the sheet closed; a refused card leaves it open.
  if (!identity || refusedByZeroTrust(conversation.chatId)) return;
  pop();
  await sendAndTell(() => sendToConversation(identity, conversation, { text: cardOf(shared) }));
}

/**
 * Looks among the contacts first, then the groups. Null means that the id belongs to neither.
 */
function conversationWith(chatId: string): Conversation | null {
  const contact = useContacts.getState().get(chatId);
  const group = useGroups.getState().groups.find(({ id }) => id === chatId);
  return contact ? withContact(contact) : group ? withGroup(group) : null;
}

/** Trimmed videos go out at once, whatever is on screen by then. Refused ones wait for the key. */
function sendPendingVideos(): void {
  const { pendingVideoUri, setPendingVideo } = useMessages.getState();
  for (const [chatId, mediaUri] of Object.entries(pendingVideoUri)) {
    const conversation = conversationWith(chatId);
    // Skipped videos keep their entry in the store, so a later run finds them again.
    if (!conversation || zeroTrustBlocks(chatId)) continue;
    setPendingVideo(chatId, null);
    void send(conversation, { type: "video", body: "", mediaUri });
  }
}
// Runs on any change of the message store, and goes on only if the pending videos were replaced.
useMessages.subscribe(({ pendingVideoUri: now }, { pendingVideoUri: before }) => {
  if (now === before) return;
  // The answer isn't used here; the call is made for what it does on a refusal. Chats that had a
  // video waiting before are passed over, so it happens once per wait.
  for (const chatId of Object.keys(now)) if (!before[chatId]) refusedByZeroTrust(chatId);
  sendPendingVideos();
});
// A change of the contacts, such as a key noted again, can lift a block, so the waiting videos are
// tried after each one.
useContacts.subscribe(sendPendingVideos);
