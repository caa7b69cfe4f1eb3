import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { ProfileChangedError } from "@/db/profileWork";
import { files } from "@/platform/files";
import { zeroTrustBlocks } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { isDuress, rememberShownData } from "@/store/shownData";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { fromB64, toB64 } from "@/utils/encoding";
import { type ViewOnceMedia, viewOnceBubble, viewOnceWireText } from "./bodyMarkers";
import { markSendFailedIfNotQueued } from "./outbox";
import { sendMessage } from "./send";

/** Coded twice on its way into an envelope, a larger file wouldn't fit into the largest one. */
export const VIEW_ONCE_MAX_BYTES = 2_300_000;

export interface ViewOnceItem {
  identity: Identity;
  contact: Contact;
  kind: ViewOnceMedia["kind"];
  /** A file of this phone. From now on it belongs to the bubble, and goes with it. */
  uri: string;
  /** Of a picture. */
  caption?: string;
  /** Of a voice note. */
  durationMs?: number;
}

const mediaOf = ({ kind, caption = "", durationMs = 0 }: ViewOnceItem): ViewOnceMedia => {
  if (kind === "image") return { kind, caption };
  return kind === "audio" ? { kind, durationMs } : { kind };
};

/** Fails with the reason for which it would be refused. */
export async function checkViewOnce({
  contact,
  uri,
}: Pick<ViewOnceItem, "contact" | "uri">): Promise<void> {
  if (zeroTrustBlocks(contact.orvelId)) throw new Error("zero_trust_blocked");
  const { exists, size } = await files.info(uri);
  if (!exists) throw new Error("media_missing");
  if (size > VIEW_ONCE_MAX_BYTES) throw new Error("file_too_large");
}

async function showBubble(item: ViewOnceItem): Promise<Message> {
  const { append, lifetimeOfNew } = useMessages.getState();
  const chatId = item.contact.orvelId;
  const bubble: Message = {
    ...viewOnceBubble(mediaOf(item)),
    id: randomUuid(),
    chatId,
    direction: "out",
    createdAt: Date.now(),
    mediaUri: item.uri,
    lifetimeMs: lifetimeOfNew(chatId),
    deliveryStatus: "pending",
  };
  await append(bubble);
  return bubble;
}

/**
 * Sends what the recipient can open once. `onShown` is called when there is a bubble, which tells of
 * all that follows. Fails with the reason when it won't go out by itself.
 */
export async function sendViewOnce(item: ViewOnceItem, onShown?: () => void): Promise<void> {
  const { identity, contact, uri } = item;
  const isStillShown = rememberShownData();
  await checkViewOnce(item);
  if (!isStillShown()) throw new ProfileChangedError();
  const { id: messageId } = await showBubble(item);
  onShown?.();
  if (isDuress()) return;
  try {
    await sendMessage({
      identity,
      recipientOrvelId: contact.orvelId,
      recipientPublicKey: fromB64(contact.publicKeyB64),
      plaintext: viewOnceWireText(mediaOf(item), toB64(await files.readBytes(uri))),
      skipLocalAppend: true,
      messageId,
    });
  } catch (error) {
    if (await markSendFailedIfNotQueued(contact.orvelId, messageId)) throw error;
  }
}
