/*
 * Gathers what the start thread needs behind one import, so that loading it can be timed as a
 * single step, and fills the phone's storage for the later starts.
 */
import { saveContact, setChatDraft } from "@/db/local";
import { CHATS, fillChats, leaveOneUnread } from "./database";

/** What the thread of `startThread.ts` loads at once, as the app does. */

export { withDb } from "@/db/local";
export { bootPlatform } from "@/platform/boot";
export { useContacts } from "@/store/contacts";
export { useIdentity } from "@/store/identity";
export { useMessages } from "@/store/messages";

export async function fillPhone(): Promise<void> {
  await fillChats();
  for (let i = 0; i < CHATS; i++) {
    const orvelId = `chat ${i}`;
    const fields = { publicKeyB64: `key ${i}`, name: `Contact ${i}`, verified: true, addedAt: i };
    await saveContact({ orvelId, ...fields });
    await leaveOneUnread(orvelId);
    // Chats 0, 10, 20 and so on get a draft, a tenth of them.
    if (i % 10 === 0) await setChatDraft(orvelId, "a sentence that isn't finished");
  }
}
