import type { Identity } from "@/crypto/identity";
import { getGroup, loadOwnersList, type NamedText, wasBlockedThen } from "@/db/local";
import { showIncomingNotifications } from "@/runtime/services";
import { findContact, useContacts } from "@/store/contacts";
import { nameAmong } from "@/store/contacts/namesakes";
import { can, isMember } from "@/store/groups/roles";
import { countOf } from "@/store/groups/roster";
import type { Group } from "@/types/group";
import type { ArrivingMessage } from "@/types/message";
import { fromGroupText, parseGroupPostMarker, parseVote } from "../bodyMarkers";
import { fetchForGroup, groupBubbleOf } from "../receiving/bubbles";
import type { ReceivedEnvelope } from "../receiving/readInSession";
import { namedBy } from "../receiving/textGaps";
import { changesNothing } from "./judgeClaim";
import { compareLists } from "./ownersList";
import { type GroupClaim, isControlBody, parseGroupClaim } from "./payload";
import { hasNewerVersion } from "./signedList";

/** Texts in a group, which is most of what its members send. */

/** Anybody can make a group under the ID of another one. */
export const isOfOther = ({ adminId }: Group, claim: GroupClaim): boolean =>
  Boolean(adminId && claim.adminId && claim.adminId !== adminId);

/** Something that the sender has written there for others to see, or to count. */
export const isHeard = (group: Group, { body }: GroupClaim, senderId: string): boolean =>
  !isControlBody(body) && !group.pending && !group.removed && isMember(group, senderId);

const isAddedBy = (claim: GroupClaim, group: Group, orvelId: string): boolean =>
  claim.members
    ? claim.members.includes(orvelId) &&
      (claim.counts?.people[orvelId] ?? 0) > countOf(group, orvelId)
    : hasNewerVersion(group, claim);

/**
 * Whoever was just added may write, or be written to, before this phone has heard of it.
 * Those who were removed aren't waited for: the lists that they go by are older.
 */
export function isYetToBeHeard(
  group: Group,
  claim: GroupClaim,
  senderId: string,
  ownOrvelId: string,
): boolean {
  if (isControlBody(claim.body) || group.pending) return false;
  const isOut = (id: string) => (id === ownOrvelId ? group.removed : !isMember(group, id));
  const missing = [senderId, ownOrvelId].filter(isOut);
  return missing.length > 0 && missing.every((id) => isAddedBy(claim, group, id));
}

/**
 * As the chat names somebody: nobody can pass for another one. It stands before the text, and ends there
 * at the first colon.
 */
export async function shownNameOf(senderId: string, { senderName }: GroupClaim): Promise<string> {
  const name = (await findContact(senderId))?.name || senderName;
  const { isLoaded, hydrate } = useContacts.getState();
  if (!isLoaded) await hydrate(); // the app may have been woken for this text
  return nameAmong(useContacts.getState().contacts, senderId, name.replaceAll(":", " ").trim());
}

/** Its writer sends it once more, and was blocked at first. */
export const isOfBlockedTime = async (
  { envelope, contact }: ReceivedEnvelope,
  { formerPlace }: GroupClaim,
): Promise<boolean> =>
  formerPlace !== null && wasBlockedThen(contact.orvelId, envelope.id, formerPlace.writtenAt);

export interface GroupArrival {
  group: Group;
  senderName: string;
  /** As it came. */
  text: string;
  /** Under the id of its envelope. */
  message: ArrivingMessage;
  isSilent: boolean;
  named: NamedText | null;
}

/** Of texts that one member has sent together. */
export function notifyOf(senderId: string, arrivals: readonly Omit<GroupArrival, "named">[]): void {
  const last = arrivals.at(-1);
  const texts = arrivals.flatMap(({ text, message, senderName, isSilent }) => {
    const shown = message.body.slice(`${senderName}: `.length); // a picture came before it
    if (isSilent || parseGroupPostMarker(shown).silent) return [];
    return [{ text: parseGroupPostMarker(text).text, message }];
  });
  if (!last || texts.length === 0) return;
  showIncomingNotifications(senderId, last.senderName, texts, last.group).catch(() => {});
}

/** What begins once texts of one member are stored. */
export function followUpInGroup(senderId: string, arrivals: readonly GroupArrival[]): void {
  notifyOf(senderId, arrivals);
  for (const { group, message } of arrivals) fetchForGroup(group, message);
}

/**
 * For texts of one member, while the caller holds the group's lock: gives what reads them. That changes
 * nothing, and gives null for a message that does anything else as well.
 */
export async function openGroup(groupId: string, senderId: string, identity: Identity) {
  const group = await getGroup(groupId);
  const kept = await loadOwnersList(groupId);
  return async (
    received: ReceivedEnvelope,
    fields: Record<string, unknown>,
  ): Promise<GroupArrival | null> => {
    const { signingPublicKeyB64 } = received.contact;
    const claim = parseGroupClaim(fields, senderId);
    if (!group || claim?.groupId !== groupId || isOfOther(group, claim)) return null;
    if (claim.hasLeft || claim.dissolveSig || claim.pollId || parseVote(claim.body)) return null;
    if (!isHeard(group, claim, senderId) || !can(group, senderId, "send")) return null;
    if (await isOfBlockedTime(received, claim)) return null;
    const signs = [claim.signerId, claim.adminId].includes(senderId);
    if (signs && !signingPublicKeyB64) return null; // it has to be looked up
    const sender = { orvelId: senderId, signingKeyB64: (signs && signingPublicKeyB64) || null };
    if (!(await changesNothing(identity, group, claim, sender))) return null;
    const comparison = compareLists(identity, group, claim, senderId, kept);
    if (Object.values(comparison).some(Boolean)) return null;
    const senderName = await shownNameOf(senderId, claim);
    const text = fromGroupText(claim.body);
    const message = await groupBubbleOf(received, { ...claim, senderName, body: text }, groupId);
    const { isSilent } = claim;
    return { group, senderName, text, message, isSilent, named: namedBy(claim, received, groupId) };
  };
}
