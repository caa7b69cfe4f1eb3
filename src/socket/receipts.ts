/*
 * Sends typing signs, read receipts and deletions as messages that leave no local copy, and
 * withdraws this profile's push tokens from the relay. The small messages share one path, which
 * looks up the identity and the contact's key and swallows failures, so callers get no result.
 * Typing signs also pass through a record per recipient that thins them out. The withdrawals run
 * side by side under one time limit.
 */
import { guardProfile, perProfile } from "@/db/local";
import { getVoipTokenForUnregister } from "@/runtime/services";
import { findContact } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { fromB64 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { withTimeLimit } from "@/utils/timeLimit";
import { retractMailboxWakeToken } from "./mailboxSocket";
import { isConnected, requestRelay } from "./relaySocket";
import { sendMessage } from "./send";
import type { PayloadType } from "./sending/payload";

/** Small messages without a bubble, and the end of push messages for a profile. */

export const SEALED_TYPING_REFRESH_MS = 4000;
const WITHDRAWAL_LIMIT_MS = 3000;

interface TypingSent {
  isTyping: boolean;
  /** Epoch ms. */
  at: number;
}

/** By recipient. */
const lastTypingSent = perProfile(() => new Map<string, TypingSent>());

/**
 * A stop goes out only after a start, so a lone or second stop is dropped. A start goes out at
 * once after a stop, and otherwise as a refresh: with the default of 4000 and a last one at 1000,
 * 4999 is too early and 5000 is due.
 */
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
  // Without an identity or a key for the contact the message is dropped without an error.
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
  // Noted before the send has finished, so a failed start also holds back the next one until the
  // refresh is due.
  lastTypingSent().set(recipientOrvelId, { isTyping, at: now });
  sendQuietly(recipientOrvelId, "typing", JSON.stringify({ isTyping }));
}

export function sendReadReceipts(recipientOrvelId: string, messageIds: readonly string[]): void {
  // Unlike a deletion, a receipt isn't queued when there is no connection: it is dropped here.
  if (!isConnected() || messageIds.length === 0) return;
  sendQuietly(recipientOrvelId, "read_receipt", JSON.stringify(messageIds));
}

/** Waits in the outbox while there is no connection. */
export function sendDeleteForEveryone(recipientOrvelId: string, messageId: string): void {
  sendQuietly(recipientOrvelId, "msg_delete", messageId);
}

async function withdraw(
  tokenItem: string,
  event: string,
  platform: "android" | "ios",
): Promise<void> {
  const checkProfile = guardProfile();
  const token = await ss.get(tokenItem);
  checkProfile(); // the relay socket may be another profile's by now
  if (!token) return;
  await requestRelay(event, { token, platform });
  // Comes after the request, so if that throws, the mark stays.
  await ss.delete(`${tokenItem}.confirmed`);
}

async function withdrawVoip(): Promise<void> {
  const checkProfile = guardProfile();
  const token = await getVoipTokenForUnregister();
  checkProfile();
  if (token) await requestRelay("voip:unregister", { token, platform: "ios" });
}

/** Before the app leaves the profile. Never fails, and takes no longer than its limit. */
export async function unregisterPushForActiveIdentity(): Promise<void> {
  if (!isConnected()) return;
  // Settled one by one, so a token that can't be withdrawn doesn't keep the others from being
  // tried.
  const all = () =>
    Promise.allSettled([
      withdraw("orvel.pushToken", "push:unregister", "android"),
      withdraw("orvel.apnsToken", "apns:unregister", "ios"),
      withdrawVoip(),
      retractMailboxWakeToken(),
    ]);
  await withTimeLimit(WITHDRAWAL_LIMIT_MS, "", all).catch(() => {});
}
