import type { ParsedIdentityQR } from "@/net/inviteLinks";
import type { RelayRef } from "@/net/relay";
import { introduceTo } from "@/socket/profile/broadcast";
import { type AddFromQrResult, useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";

/** Adds people, and tells them who we are. Failures are texts for the user. */

/** Verifies them: only for what the camera has read. */
export function addFromCode(
  { orvelId, publicKeyB64, relay, mailboxRootB64 }: ParsedIdentityQR,
  nickname: string | null,
): Promise<AddFromQrResult> {
  const { addFromQR } = useContacts.getState();
  return greet(addFromQR(orvelId, publicKeyB64, nickname, relay, mailboxRootB64), nickname);
}

export const addFromLink = (
  link: ParsedIdentityQR,
  nickname: string | null,
): Promise<AddFromQrResult> => greet(useContacts.getState().addFromLink(link, nickname), nickname);

async function greet(
  adding: Promise<AddFromQrResult>,
  nickname: string | null,
): Promise<AddFromQrResult> {
  const result = await adding;
  if (result.kind === "mitm_detected") return result;
  introduceTo(result.contact);
  return { ...result, contact: await named(result.contact, nickname) };
}

export async function addById(
  orvelId: string,
  nickname: string,
  relay?: RelayRef | null,
): Promise<Contact> {
  const { addByOrvelId } = useContacts.getState();
  const contact = await addByOrvelId(orvelId, nickname, relay ? { relay } : {});
  introduceTo(contact);
  return named(contact, nickname);
}

/** Somebody who was known before gets the nickname that was entered now. */
async function named(contact: Contact, entered: string | null): Promise<Contact> {
  const nickname = entered?.trim();
  if (!nickname || nickname === contact.nickname) return contact;
  const { setNickname, get } = useContacts.getState();
  await setNickname(contact.orvelId, nickname);
  return get(contact.orvelId) ?? contact;
}
