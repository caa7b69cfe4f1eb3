import { loadReach } from "@/db/local";
import { getHomeRelaySetting, isCustomHome, isForeign, leftRelays } from "@/net/homeRelay";
import { epochFor, getLastMailboxConnectEpoch } from "@/net/mailboxId";
import { firstListedDay, LIST_DAYS } from "@/net/mailboxList";
import { relayNow } from "@/net/relayClock";
import { isDuressMode } from "@/runtime/profileGuard";
import { isAccepted } from "@/store/contacts";
import { CAP_MAILBOX_LIST, contactHasCap } from "@/utils/caps";

/** After weeks without the app. A contact who has moved to another relay meanwhile can only tell us there. */
async function haveListsRunOut(): Promise<boolean> {
  const lastLogin = await getLastMailboxConnectEpoch();
  return lastLogin !== null && epochFor(relayNow()) >= firstListedDay(lastLogin) + LIST_DAYS;
}

/**
 * Whether anybody may write to the mailboxes of the root that is told: from another relay, by its link,
 * or with an older app. Former contacts can open them too, and see there when we are online.
 */
export async function isToldRootInUse(): Promise<boolean> {
  const hasLeftRelay = leftRelays(getHomeRelaySetting()).length > 0;
  if (isCustomHome() || hasLeftRelay || isDuressMode() || (await haveListsRunOut())) return true;
  return (await loadReach()).some(
    (contact) =>
      isAccepted(contact) && (isForeign(contact) || !contactHasCap(contact, CAP_MAILBOX_LIST)),
  );
}
