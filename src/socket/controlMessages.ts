import { perProfile } from "@/db/local";
import { findContact } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { fromB64 } from "@/utils/encoding";
import { isConnected } from "./relaySocket";
import { sendMessage } from "./send";
import type { PayloadType } from "./sending/payload";

/** Small messages without a bubble of their own: typing, read receipts, deletion for everyone. */

const SEALED_TYPING_REFRESH_MS = 4000;

interface TypingSent {
  isTyping: boolean;
  /** Epoch ms. */
  at: number;
}

/** By recipient. */
const lastTypingSent = perProfile(() => new Map<string, TypingSent>());

export function shouldSendSealedTyping(
  last: TypingSent | undefined,
  isTyping: boolean,
  now: number,
  refreshMs = SEALED_TYPING_REFRESH_MS,
): boolean {
  if (!isTyping) return last?.isTyping === true;
  return !last?.isTyping || now - last.at >= refreshMs;
}

async function sendControl(
  recipientOrvelId: string,
  type: PayloadType,
  plaintext: string,
): Promise<void> {
  const { identity } = useIdentity.getState();
  const contact = await findContact(recipientOrvelId);
  if (!identity || !contact?.publicKeyB64) return;
  await sendMessage({
    identity,
    recipientOrvelId,
    recipientPublicKey: fromB64(contact.publicKeyB64),
    plaintext,
    type,
    expiresAt: null,
    skipLocalAppend: true,
  });
}

const sendQuietly = (recipientOrvelId: string, type: PayloadType, plaintext: string): void => {
  sendControl(recipientOrvelId, type, plaintext).catch(() => {});
};

export function emitTyping(recipientOrvelId: string, isTyping: boolean): void {
  if (!isConnected()) return;
  const now = Date.now();
  const last = lastTypingSent().get(recipientOrvelId);
  if (!shouldSendSealedTyping(last, isTyping, now)) return;
  lastTypingSent().set(recipientOrvelId, { isTyping, at: now });
  sendQuietly(recipientOrvelId, "typing", JSON.stringify({ isTyping }));
}

export function sendReadReceipts(recipientOrvelId: string, messageIds: readonly string[]): void {
  if (!isConnected() || messageIds.length === 0) return;
  sendQuietly(recipientOrvelId, "read_receipt", JSON.stringify(messageIds));
}

/** Waits in the outbox while there is no connection. */
export function sendDeleteForEveryone(recipientOrvelId: string, messageId: string): void {
  sendQuietly(recipientOrvelId, "msg_delete", messageId);
}
