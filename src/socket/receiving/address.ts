import { forgetUnheard, guardProfile, loadHearing } from "@/db/local";
import {
  getContactMailboxRoot,
  mailboxIdOf,
  parseMailboxRoot,
  setContactMailboxRoot,
} from "@/net/mailboxId";
import { loadToldMailboxes, type MailboxList, saveToldMailboxes } from "@/net/mailboxList";
import { relayNow } from "@/net/relayClock";
import { findPeer, useContacts } from "@/store/contacts";
import { toB64 } from "@/utils/encoding";
import { repeatSince } from "../outbox/repeatMessages";
import { CLOCK_MARGIN_MS } from "../sessions/rules";
import { ownTimeOf, type ReceivedEnvelope, relayTimeOf } from "./readInSession";

/** Where a peer says that its mail goes. Undefined: it doesn't say. */
interface Address {
  /** Null: the official relay. */
  relayOnion?: string | null;
  mailboxRoot?: string;
  /** Comes with a root. Null: there is none. Undefined: it stays, unless the root is another phone's. */
  mailboxes?: MailboxList | null;
}

/**
 * What went to another place may never be read there: after the loss of a phone nobody empties its
 * mailboxes. So it is repeated, and that is stored before the address: killed in between, the envelope
 * comes again, and finds the old one. Fails where that is due and a group is in use (`isTogether`), for
 * which the repeats would wait.
 */
export async function keepAddress(
  { contact, identity, envelope }: ReceivedEnvelope,
  { relayOnion: toldRelay, mailboxRoot, mailboxes }: Address,
  isTogether = false,
): Promise<void> {
  const { orvelId } = contact;
  const checkProfile = guardProfile();
  const known = await getContactMailboxRoot(orvelId);
  const told = await loadToldMailboxes(orvelId);
  checkProfile();
  const root = parseMailboxRoot(mailboxRoot ?? null);
  const isNewRoot = root !== null && (known === null || toB64(known) !== toB64(root));
  const isListTold = mailboxes !== undefined || isNewRoot;
  const list = isListTold ? (mailboxes ?? null) : told.list;
  const now = relayNow();
  // Updates come by more than one way, and not always in their order.
  const toldAt = relayTimeOf(envelope);
  const isOutdated = toldAt < told.at && told.at <= now + CLOCK_MARGIN_MS;
  const isNews = root !== null && !isOutdated;
  const presentRelay = (await findPeer(orvelId))?.relayOnion ?? null; // a code may just have been read
  const relayOnion = toldRelay === undefined || isOutdated ? presentRelay : toldRelay;
  const before = mailboxIdOf(known, told.list, now);
  const hasOtherMailbox = isNews && before !== null && mailboxIdOf(root, list, now) !== before;
  const hasMoved = relayOnion !== presentRelay || hasOtherMailbox;
  const { readAt, heardAt, unheardSince } = await loadHearing(orvelId);
  const isLatest = ownTimeOf(envelope) >= readAt;
  // Another profile of this phone may have been told before, or our own phone is a new one.
  const isFirstWord = root !== null && unheardSince !== null && isLatest;
  if (hasMoved || isFirstWord) {
    if (isTogether) throw new Error("has to be read alone");
    await repeatSince(contact, identity, unheardSince ?? heardAt);
  }

  await useContacts.getState().updateContactRelay(orvelId, relayOnion);
  if (!root) return;
  if (isNews && isListTold) await saveToldMailboxes(orvelId, { at: toldAt, list }, !isNewRoot);
  if (isNews && isNewRoot) await setContactMailboxRoot(orvelId, toB64(root));
  checkProfile();
  if (unheardSince !== null && isLatest) await forgetUnheard(orvelId);
}
