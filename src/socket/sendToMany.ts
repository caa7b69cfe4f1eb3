import type { Identity } from "@/crypto/identity";
import { findContact, useContacts } from "@/store/contacts";
import { sendText } from "./sendText";

interface TextToMany {
  identity: Identity;
  /** Orvel IDs. */
  members: readonly string[];
  text: string;
  /** Called once for each of them. */
  onSettled: (isSent: boolean) => void;
}

/**
 * The same text to each, in a chat of its own. What waits in the outbox counts as sent. Nothing is
 * sent to those who aren't contacts any more or are blocked, or whose changed key isn't trusted.
 */
export async function sendToMany({
  identity,
  members,
  text,
  onSettled,
}: TextToMany): Promise<void> {
  const contacts = new Map(useContacts.getState().contacts.map((one) => [one.orvelId, one]));
  const send = async (member: string): Promise<boolean> => {
    const contact = contacts.get(member) ?? (await findContact(member));
    if (!contact || contact.blocked) return false;
    await sendText({ identity, contact, text });
    return true;
  };
  await Promise.all(
    members.map(async (member) => onSettled(await send(member).catch(() => false))),
  );
}
