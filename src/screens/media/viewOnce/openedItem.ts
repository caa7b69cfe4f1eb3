import { resolveMediaDetailed } from "@/crypto/media";
import { randomUuid } from "@/crypto/uuid";
import { files } from "@/platform/files";
import { useMessages } from "@/store/messages";
import type { Message } from "@/types/message";
import { OPENED_PREFIX } from "@/utils/mediaPaths";

export interface OpenedItem {
  /** Null when there is nothing to see any more. */
  uri: string | null;
  wipe: () => Promise<void>;
}

/**
 * Like every decrypted copy, this one is gone at the next start at the latest. Data that never became
 * a file are shown as they are. Fails when the medium can be had another time.
 */
async function ownCopy(
  mediaUri: string,
  isVideo: boolean,
  isKept: boolean,
): Promise<string | null> {
  if (mediaUri.startsWith("data:")) return mediaUri;
  const extension = isVideo ? "mp4" : "jpg";
  const { path, state } = await resolveMediaDetailed(mediaUri, extension);
  if (!path && mediaUri.startsWith("blob:") && state !== "expired") throw new Error(state);
  if (!path) return null;
  const copy = `${files.cacheDirectory}${OPENED_PREFIX}${randomUuid()}.${extension}`;
  await (isKept ? files.copy(path, copy) : files.move(path, copy));
  return copy;
}

/** An own item that still waits for the network: without its message it would never leave. */
const isWaiting = ({ direction, deliveryStatus }: Message): boolean =>
  direction === "out" && deliveryStatus === "pending";

/**
 * Opens an item for the only time. Its message is deleted now, and not when the user is done: the app
 * can end in between. A failure leaves everything as it was.
 */
export async function openItem(
  chatId: string,
  messageId: string,
  mediaUri: string,
  isVideo: boolean,
): Promise<OpenedItem> {
  const { byChat, softDelete } = useMessages.getState();
  const message = byChat[chatId]?.find(({ id }) => id === messageId);
  const isKept = message !== undefined && isWaiting(message);
  const uri = await ownCopy(mediaUri, isVideo, isKept);
  const forget = async () => {
    if (!isKept) await softDelete(chatId, messageId);
  };
  const isForgotten = await forget().then(
    () => true,
    () => false,
  );
  return {
    uri,
    wipe: async () => {
      const removal = uri?.startsWith("file://") ? files.remove(uri) : undefined;
      await Promise.allSettled([removal, isForgotten ? undefined : forget()]);
    },
  };
}
