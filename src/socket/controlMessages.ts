import type { Identity } from "@/crypto/identity";
import { perProfile, takeBack } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { findContact } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { isDuress } from "@/store/shownData";
import { fromB64 } from "@/utils/encoding";
import { flushOutbox } from "./outbox";
import { deletionFor } from "./outbox/jobs";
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

/** Who is blocked hears nothing of what the user does. */
async function sendControl(
  recipientOrvelId: string,
  type: PayloadType,
  plaintext: string,
): Promise<void> {
  const { identity } = useIdentity.getState();
  const contact = await findContact(recipientOrvelId);
  if (!identity || !contact?.publicKeyB64 || contact.blocked) return;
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

/** Like a text, they wait in the outbox: a chat is often opened before there is a connection. */
export function sendReadReceipts(recipientOrvelId: string, messageIds: readonly string[]): void {
  if (messageIds.length === 0) return;
  sendQuietly(recipientOrvelId, "read_receipt", JSON.stringify(messageIds));
}

/** Of one's own message, here as well. It waits in the outbox until the peer can be reached. */
export async function sendDeleteForEveryone(
  recipientOrvelId: string,
  messageId: string,
): Promise<void> {
  const { identity } = useIdentity.getState();
  // Stored first: once the message has gone from here, nobody could ask for this again.
  if (identity && !isDuress()) await queueDeletion(identity, recipientOrvelId, messageId);
  const deleted = useMessages.getState().softDelete(recipientOrvelId, messageId);
  // The database works in the order of the calls: a message that hasn't left yet no longer does.
  if (identity) void flushOutbox(identity);
  await deleted;
}

const queueDeletion = (
  identity: Identity,
  recipientOrvelId: string,
  messageId: string,
): Promise<void> =>
  runForProfile(identity.secretKey.slot, async (checkProfile) => {
    const contact = await findContact(recipientOrvelId);
    checkProfile();
    if (!contact?.publicKeyB64) return;
    await takeBack(messageId, deletionFor(contact, messageId));
  });
