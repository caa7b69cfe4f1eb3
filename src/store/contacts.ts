import { create } from "zustand";
import { getContact, getRemovedContact, guardProfile } from "@/db/local";
import type { Contact } from "@/types/contact";
import { WordedError } from "@/utils/wordedError";
import { isRefusal, NoAnswerError } from "./contacts/directory";
import { keyActions } from "./contacts/keys";
import { listActions } from "./contacts/list";
import { newcomerActions } from "./contacts/newcomers";
import { settingActions } from "./contacts/settings";
import { type ContactsState, INITIAL_DATA } from "./contacts/state";
import { isDuress } from "./shownData";

export { NoAnswerError } from "./contacts/directory";
export { dropSession } from "./contacts/keys";
export { type AddFromQrResult, ownOrvelId } from "./contacts/newcomers";
export { holdBack, welcomeContact } from "./contacts/settings";
export { isRemovedAndBlocked } from "./contacts/state";

/**
 * The contacts of the active profile. Rows are written first; the list changes after them. In
 * duress mode it shows the decoy's contacts, and nothing is written.
 */
export const useContacts = create<ContactsState>()((...store) => ({
  ...INITIAL_DATA,
  ...listActions(...store),
  ...newcomerActions(...store),
  ...keyActions(...store),
  ...settingActions(...store),
}));

/** For another profile, or none. */
export const resetContacts = (): void => useContacts.setState(INITIAL_DATA);

/** Also finds those that aren't in memory yet: at a start, in the background, after a switch. */
export async function findContact(orvelId: string): Promise<Contact | null> {
  const shown = useContacts.getState().get(orvelId);
  return shown ?? (isDuress() ? null : getContact(orvelId));
}

/** For the engine: whoever may write, also someone who was removed, as the request that it would be. */
export const findPeer = async (orvelId: string): Promise<Contact | null> =>
  (await findContact(orvelId)) ?? (isDuress() ? null : getRemovedContact(orvelId));

/** Somebody whom the user wants to talk to. */
export const isAccepted = ({ pending, blocked }: Pick<Contact, "pending" | "blocked">): boolean =>
  !pending && !blocked;

/** Neither removed, nor somebody who is known only from a group. */
export const isAcquaintance = ({ hidden, pending, blocked }: Contact): boolean =>
  !(hidden && (pending || blocked));

/** Nobody can write to them: the relay doesn't know them, and they are no contact either. */
export class UnreachableMemberError extends Error {}

/**
 * Somebody in a group of the user's. Who isn't known yet is looked up: a stranger, whom no list
 * shows. Fails without an answer.
 */
export async function findMember(orvelId: string): Promise<Contact> {
  const known = await findPeer(orvelId);
  if (known) return known;
  const checkProfile = guardProfile();
  try {
    const options = { pending: true, hidden: true };
    return await useContacts.getState().addByOrvelId(orvelId, null, options);
  } catch (error) {
    checkProfile();
    const isDecided = isRefusal(error) || error instanceof WordedError;
    if (!isDecided || error instanceof NoAnswerError) throw error;
    throw new UnreachableMemberError(orvelId);
  }
}

/** Whether nothing may be sent to the contact until the user has confirmed its changed key. */
export function zeroTrustBlocks(orvelId: string): boolean {
  const { get, changedKeys } = useContacts.getState();
  const changed = changedKeys[orvelId];
  const contact = get(orvelId);
  return Boolean(contact?.zeroTrust && changed && changed !== contact.publicKeyB64);
}

export async function unhideContact(chatId: string): Promise<void> {
  const { get, setChatHidden } = useContacts.getState();
  if (get(chatId)?.hidden) await setChatHidden(chatId, false);
}
