import { isCustomHome, isForeign } from "@/net/homeRelay";
import { getContactMailboxRoot } from "@/net/mailboxId";
import type { Contact } from "@/types/contact";
import { isDuress } from "../shownData";

/**
 * From a relay of one's own, only a mailbox leads to another relay. Whoever is on the official one tells
 * theirs with their first message.
 */
export const hasToWriteFirst = async (contact: Contact): Promise<boolean> =>
  !isDuress() &&
  isCustomHome() &&
  isForeign(contact) &&
  (await getContactMailboxRoot(contact.orvelId)) === null;
