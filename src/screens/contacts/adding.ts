import type { RelayRef } from "@/net/relay";
import { introduceTo } from "@/socket/profile/broadcast";
import { type AddFromQrResult, useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import type { ParsedIdentityQR } from "@/utils/inviteLinks";

/** Adds people, and tells them who we are. Failures are texts for the user. */

export async function addFromLink(
  { orvelId, publicKeyB64, relay, mailboxRootB64 }: ParsedIdentityQR,
  nickname: string | null,
): Promise<AddFromQrResult> {
  const { addFromQR } = useContacts.getState();
  const result = await addFromQR(orvelId, publicKeyB64, nickname, relay, mailboxRootB64);
  if (result.kind !== "mitm_detected") introduceTo(result.contact);
  return result;
}

export async function addById(
  orvelId: string,
  nickname: string,
  relay?: RelayRef | null,
): Promise<Contact> {
  const { addByOrvelId } = useContacts.getState();
  const contact = await addByOrvelId(orvelId, nickname, relay ? { relay } : {});
  introduceTo(contact);
  return contact;
}
