import { randomUuid } from "@/crypto/uuid";
import { loadMessagesByChat } from "@/db/local";
import { retryFailedMessage } from "@/socket/outbox";
import { sendMessage } from "@/socket/send";
import { useConnection } from "@/store/connection";
import { findContact, useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { useProfiles } from "@/store/profiles";
import { fromB64 } from "@/utils/encoding";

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
// The phone's own side of the app.
export { moveApp } from "@/platform/appState.node";
export { bootPlatform } from "@/platform/boot";
export { setFault } from "@/platform/faults";
export { files } from "@/platform/files";
export { secureStore } from "@/platform/secureStore";
export { setTorTroubles } from "@/platform/tor/troubles";
export { boot } from "@/runtime/boot";
export * as client from "@/socket/client";
export * as outbox from "@/socket/outbox";
export * as receipts from "@/socket/receipts";

/** As the chat screen sends a text. Gives the message's id; fails when the first attempt does. */
export async function write(orvelId: string, text: string): Promise<string> {
  const { identity } = useIdentity.getState();
  const contact = await findContact(orvelId);
  if (!identity || !contact) throw new Error(`no identity, or no contact ${orvelId}`);
  const recipientPublicKey = fromB64(contact.publicKeyB64);
  const messageId = randomUuid();
  await sendMessage({
    identity,
    recipientOrvelId: orvelId,
    recipientPublicKey,
    plaintext: text,
    messageId,
  });
  return messageId;
}

/** As the chat screen resends a message that has failed. */
export async function retry(chatId: string, messageId: string): Promise<boolean> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  return retryFailedMessage(identity, chatId, messageId);
}

/** What stands in a chat, oldest first. */
export const texts = async (chatId: string): Promise<string[]> =>
  (await loadMessagesByChat(chatId)).map(({ body }) => body);
