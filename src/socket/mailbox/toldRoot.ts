import { loadContacts } from "@/db/local";
import { isDuressMode } from "@/db/profileGuard";
import { getHomeRelaySetting, isCustomHome, isForeign, leftRelays } from "@/net/homeRelay";
import { isAccepted } from "@/store/contacts";
import { CAP_MAILBOX_LIST, contactHasCap } from "@/utils/caps";

/**
 * Whether anybody may write to the mailboxes of the root that is told: from another relay, by its link,
 * or with an older app. Former contacts can open them too, and see there when we are online.
 */
export async function isToldRootInUse(): Promise<boolean> {
  const hasLeftRelay = leftRelays(getHomeRelaySetting()).length > 0;
  if (isCustomHome() || hasLeftRelay || isDuressMode()) return true;
  return (await loadContacts()).some(
    (contact) =>
      isAccepted(contact) && (isForeign(contact) || !contactHasCap(contact, CAP_MAILBOX_LIST)),
  );
}
