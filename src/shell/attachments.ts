import { attachmentTypeOf } from "@/crypto/media";
import { pickers } from "@/platform/pickers";
import type { PickedFile } from "@/platform/pickers/types";
import { refusedByZeroTrust, sendAndTell } from "@/screens/media/sendAndTell";
import { namesOf } from "@/socket/bodyMarkers";
import { type MediaDraft, sendMedia } from "@/socket/sendMedia";
import { sendText } from "@/socket/sendText";
import { useContacts, zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import type { MessageAttachment } from "@/types/message";
import type { MultiPreviewAsset } from "@/types/pickedMedia";
import { withPickingGuard } from "@/utils/picking";
import { pop, push } from "./navigation";

/** What is sent to a chat from the screens above it. */

const UNNAMED_FILE = "archivo";

async function send(contact: Contact, draft: MediaDraft): Promise<void> {
  const { identity } = useIdentity.getState();
  if (identity) await sendAndTell(() => sendMedia({ identity, chatId: contact.orvelId, draft }));
}

/** One file is sent at once, several are shown before. */
export async function handleFilePick(
  contact: Contact,
  onSeveral: (documents: PickedFile[]) => void,
): Promise<void> {
  if (refusedByZeroTrust(contact.orvelId)) return;
  const documents = await withPickingGuard(pickers.pickDocuments);
  const [file] = documents;
  if (documents.length > 1) return onSeveral(documents);
  if (!file) return;
  await send(contact, { type: "file", body: file.name || UNNAMED_FILE, mediaUri: file.uri });
}

export async function handleMultipleImages(
  contact: Contact,
  images: readonly PickedFile[],
  caption = "",
): Promise<void> {
  const attachments = images.map(({ uri, width, height }): MessageAttachment => {
    return { type: "image", uri, mimeType: "image/jpeg", width, height };
  });
  await send(contact, { type: "image", body: caption, attachments });
}

export async function handleMultipleFiles(
  contact: Contact,
  documents: readonly PickedFile[],
  caption = "",
): Promise<void> {
  const attachments = documents.map(({ uri, name, mimeType }): MessageAttachment => {
    const fileName = name || "file";
    return { type: attachmentTypeOf({ type: mimeType, fileName }), uri, fileName, mimeType };
  });
  await send(contact, { type: "file", body: caption || namesOf(attachments), attachments });
}

export function previewSeveral(
  contact: Contact,
  kind: MultiPreviewAsset["kind"],
  picked: readonly PickedFile[],
): void {
  const assets = picked.map((asset) => ({ kind, asset }));
  pop();
  push({ name: "multiPreview", contact, assets });
}

/** False when nothing may be sent now. */
export function sendPreviewed(
  contact: Contact,
  assets: readonly MultiPreviewAsset[],
  caption: string,
): boolean {
  if (refusedByZeroTrust(contact.orvelId)) return false;
  pop();
  const of = (wanted: MultiPreviewAsset["kind"]) =>
    assets.filter(({ kind }) => kind === wanted).map(({ asset }) => asset);
  const [images, documents] = [of("image"), of("file")];
  if (images.length > 0) void handleMultipleImages(contact, images, caption);
  if (documents.length > 0) void handleMultipleFiles(contact, documents, caption);
  return true;
}

/** Without the nickname, which nobody else is to know. */
const cardOf = ({ orvelId, profileName }: Contact): string =>
  `[contact:${profileName || orvelId}:${orvelId}]`;

export async function shareContact(contact: Contact, shared: Contact): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity || refusedByZeroTrust(contact.orvelId)) return;
  pop();
  await sendAndTell(() => sendText({ identity, contact, text: cardOf(shared) }));
}

/** Trimmed videos go out at once, whatever is on screen by then. Refused ones wait for the key. */
function sendPendingVideos(): void {
  const { pendingVideoUri, setPendingVideo } = useMessages.getState();
  for (const [chatId, mediaUri] of Object.entries(pendingVideoUri)) {
    const contact = useContacts.getState().get(chatId);
    if (!contact || zeroTrustBlocks(chatId)) continue;
    setPendingVideo(chatId, null);
    void send(contact, { type: "video", body: "", mediaUri });
  }
}
useMessages.subscribe(({ pendingVideoUri: now }, { pendingVideoUri: before }) => {
  if (now === before) return;
  for (const chatId of Object.keys(now)) if (!before[chatId]) refusedByZeroTrust(chatId);
  sendPendingVideos();
});
useContacts.subscribe(sendPendingVideos);
