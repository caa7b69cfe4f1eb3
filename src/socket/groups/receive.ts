/*
 * Carries an opened group message to its effect on the group and on the chat. The fields are
 * parsed into a claim and the signing keys are looked up first; then, under the group's lock, the
 * claim may bring an unknown group, change or close a known one, or be kept back until the group
 * is ready for it. After that the body is taken, as a vote or as a text. The stored group is read
 * inside the lock, and what must not be awaited there is started and left to run. The outcome
 * tells the caller whether something was stored, merely noted, or has to come later.
 */
import { deleteSenderKey } from "@/crypto/channelKeyStore";
import { verifyGroupDissolve } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import {
  countAtLeaving,
  getGroup,
  guardProfile,
  noteLeftGroup,
  type Receipt,
  saveGroup,
} from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { showIncomingNotifications, translateOffScreen } from "@/runtime/services";
import { useContacts } from "@/store/contacts";
import { closeGroup, showGroup } from "@/store/groups";
import { decideGovernanceUpdate, type GovernanceClaim } from "@/store/groups/decisions";
import { shortenedName } from "@/store/groups/name";
import { can, canSignMetadata } from "@/store/groups/roles";
import {
  countOf,
  countsOf,
  infoCounts,
  leavingCountOf,
  noteChanges,
  withoutLeaver,
} from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import { useMessages } from "@/store/messages";
import { usePollsStore } from "@/store/polls";
import { usePreferences } from "@/store/preferences";
import type { Group } from "@/types/group";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { fromGroupText, parseVote } from "../bodyMarkers";
import { sendSoon } from "../outbox/flush";
import { storeGroupMessage } from "../receiving/bubbles";
import { decryptAndAppend } from "../receiving/decryptAndAppend";
import type { GroupOutcome } from "../receiving/dispatch";
import { afterEarlier } from "../receiving/inHand";
import { ownTimeOf, type ReceivedEnvelope } from "../receiving/readInSession";
import { missingOf, namedBy } from "../receiving/textGaps";
import { answerAsLeft } from "./leaving";
import { applyClaim } from "./metadata";
import { compareWithOwner, takeOwnGroup } from "./ownersList";
import { GROUP_META_BODY, type GroupClaim, parseGroupClaim } from "./payload";
import { saveGroupAvatarToFile } from "./pictures";
import { rekeyGroupAfterRemoval } from "./rekey";
import { announce, noteAnswer } from "./send";
import { isFoundingList, ownersCountsSig } from "./signedList";
import { resolveSigningKey, type Sender, signingKeyOf } from "./signers";
import {
  isHeard,
  isOfBlockedTime,
  isOfOther,
  isYetToBeHeard,
  notifyOf,
  shownNameOf,
} from "./texts";
import { readWaitingFor, waitForGroup } from "./waiting";

/**
 * Every member decides for itself what a message does to the group: nobody else does. The session
 * with the sender is in use until this ends, so nothing here waits for what is sent.
 */

export async function receiveGroupMessage(
  received: ReceivedEnvelope,
  fields: Record<string, unknown>,
  receipt: Receipt,
  isLate = false,
): Promise<GroupOutcome> {
  const { contact, identity } = received;
  const claim = parseGroupClaim(fields, contact.orvelId);
  if (!claim) return "noted";
  const checkProfile = guardProfile();
  // Before the group's lock is taken: it may have to be looked up.
  // The owner has signed the roles, also where an admin has signed the list.
  const signs = [claim.signerId, claim.adminId].includes(contact.orvelId);
  // Null for a sender who is neither signer nor owner, so a plain member's text costs no lookup.
  // Without this key isDissolved refuses any dissolving.
  const signingKeyB64 = signs ? await resolveSigningKey(contact) : null;
  checkProfile();
  const sender = { orvelId: contact.orvelId, signingKeyB64 };

  const known = await getGroup(claim.groupId);
  // joinGroup checks the roles with the owner's key. When an admin brings a group that isn't here,
  // that key is a third person's and is looked up too; when the owner is the sender, the key above
  // is already the right one.
  const ownerKeyB64 =
    !known && claim.adminId && claim.adminId !== sender.orvelId && signingKeyB64
      ? await signingKeyOf(identity, claim.adminId)
      : signingKeyB64;
  // Waited for before the group's lock is taken: an earlier message from this sender may need that
  // same lock to finish, and waiting inside it would block both.
  await afterEarlier(locks.sessionWith(contact.orvelId), ownTimeOf(received.envelope));
  checkProfile();

  return inTurn(locks.group(claim.groupId), async () => {
    checkProfile();
    // Read a second time, because `known` dates from before the lock and another message may have
    // changed the group since. Decide by `stored` from here on.
    const stored = await getGroup(claim.groupId);
    if (!stored || isOfOther(stored, claim)) {
      const outcome = await joinGroup(received, claim, sender, ownerKeyB64, stored !== null);
      if (outcome === "wait") return wait(received, claim);
      if (outcome === "ignore") return "noted";
      await compareWithOwner(identity, outcome, claim, sender);
      // Not awaited: what was kept back is read from the start again and may ask for the group's
      // lock, which is held until this returns.
      void readWaitingFor(claim.groupId);
      return takeBody(outcome, claim, received, receipt, isLate);
    }
    // Ends before applyClaim: groupPayload gives a leaving message no count but the leaver's own,
    // so it is no basis for a new list.
    if (claim.hasLeft) {
      await letGo(received, stored, claim);
      return "noted";
    }
    if (isDissolved(stored, claim, sender)) {
      // Notes the count at which the user was out, so that isOutOfGroup can turn down older lists
      // that arrive later and would bring the group back.
      await noteLeftGroup(stored, leavingCountOf(stored, identity.orvelId));
      await closeGroup(stored.id);
      return "noted";
    }
    const group = await applyClaim(identity, stored, claim, sender, isLate);
    if (claim.body === GROUP_META_BODY) await noteAnswer(identity, group.id);
    // This closes just an invitation that is still unanswered. A group the user had already
    // entered goes on below with `removed` set.
    if (stored.pending && group.removed) {
      await noteLeftGroup(group, countOf(group, identity.orvelId)); // the invitation is taken back
      await closeGroup(group.id);
      return "noted";
    }
    await compareWithOwner(identity, group, claim, sender);
    // applyClaim hands back the same object when there is nothing new; another object may be what
    // the messages kept back were waiting for.
    if (group !== stored) void readWaitingFor(group.id);
    // Looked at this late on purpose: a blocked member's list still changes the group, while the
    // body goes no further and takes no place among the waiting messages.
    if (contact.blocked) return "noted";
    if (isYetToBeHeard(group, claim, sender.orvelId, identity.orvelId)) {
      return wait(received, claim);
    }
    return takeBody(group, claim, received, receipt, isLate);
  });
}

/**
 * "later" if the message was accepted for waiting, "noted" if it wasn't, which ends it here.
 */
function wait(received: ReceivedEnvelope, { groupId }: GroupClaim): "later" | "noted" {
  const { envelope, contact } = received;
  const message = {
    groupId,
    senderId: contact.orvelId,
    envelopeId: envelope.id,
    read: () => readAgain(received),
  };
  return waitForGroup(message, ownTimeOf(envelope), contact.pending) ? "later" : "noted";
}

/**
 * Runs after the first reading has ended, so it names the profile again by its key slot and starts
 * from the envelope, not from the parsed claim, which may be outdated by then.
 */
const readAgain = ({ envelope, inner, contact, identity }: ReceivedEnvelope): Promise<unknown> =>
  runForProfile(identity.secretKey.slot, () =>
    decryptAndAppend(envelope, inner, contact, identity),
  );

function isDissolved(
  { id, adminId, createdAt }: Group,
  claim: GroupClaim,
  sender: Sender,
): boolean {
  // The owner, the group's ID and its creation time come from the stored group, not from the
  // claim. So an admin's signature, or one the owner made for another group, doesn't hold.
  const { dissolveSig } = claim;
  if (!dissolveSig || !sender.signingKeyB64 || adminId !== sender.orvelId) return false;
  return verifyGroupDissolve(
    { groupId: id, adminId, createdAt },
    dissolveSig,
    sender.signingKeyB64,
  );
}

/** Somebody has left. The owner signs the list without them. */
async function letGo(
  { identity, contact }: ReceivedEnvelope,
  stored: Group,
  claim: GroupClaim,
): Promise<void> {
  // Nothing comes back where the leaving changes nothing; then there is no new list to save or
  // announce.
  const rest = withoutLeaver(stored, contact.orvelId, claim.leavingCount);
  if (!rest) return;
  // The signatures were made over the list with the leaver in it and can't stay. The version rises
  // by one: 4 becomes 5, and a group without a version counts as 1 and becomes 2.
  const left = {
    ...stored,
    ...rest,
    rosterVersion: (stored.rosterVersion ?? 1) + 1,
    adminSig: undefined,
    adminSigBy: undefined,
    countsSig: undefined,
  };
  // Other members keep the shortened list unsigned. An owner who was removed on this phone doesn't
  // sign either.
  const isOwner = stored.adminId === identity.orvelId && !stored.removed;
  const group = isOwner ? { ...left, ...signMetadata(identity, left) } : left;
  // The jobs are handed to the same saveGroup as the list they announce, and sendSoon starts them
  // afterwards without being awaited, as the sender's session is still in use.
  const jobs = isOwner ? await announce(identity, group, { kind: "metadata" }) : null;
  await saveGroup(group, jobs);
  showGroup(group);
  void deleteSenderKey(group.id, contact.orvelId).catch(() => {});
  if (!isOwner) return;
  sendSoon(identity);
  // The leaver has held the sender key used so far, so the owner makes a new one. It throws at
  // once when offline; the leaving is already saved and stands either way.
  void rekeyGroupAfterRemoval(identity, group.id, group.members).catch(() => {});
}

/**
 * A group that isn't on this phone: the one who signed its list must have sent it. `isIdTaken`: by
 * another group, which has to go first.
 */
async function joinGroup(
  received: ReceivedEnvelope,
  claim: GroupClaim,
  sender: Sender,
  ownerKeyB64: string | null,
  isIdTaken: boolean,
): Promise<Group | "ignore" | "wait"> {
  const { identity, contact } = received;
  if (contact.blocked || claim.hasLeft || claim.dissolveSig) return "ignore";
  // Asked before anything below can bring the group: a list from before the user left must not put
  // the user back in.
  if (await isOutOfGroup(identity, claim, sender)) return "ignore";
  const mayBeOwn = !isIdTaken && !contact.pending;
  const ownGroup = mayBeOwn ? await takeOwnGroup(identity, claim, sender) : null;
  if (ownGroup) return ownGroup;
  const { orvelId } = identity;
  const { groupId, members, adminId, signerId } = claim;
  const canBringGroup = members !== null && adminId !== null && signerId === sender.orvelId;
  // A session has room for few unread messages: only what can bring the group waits for its ID.
  if (!canBringGroup) return isIdTaken ? "ignore" : "wait";
  if (isIdTaken) return "wait";
  if (!members.includes(sender.orvelId) || !isFoundingList(claim, sender, orvelId)) return "wait";

  const governance = decideGovernanceUpdate({
    groupId,
    trustedAdminId: adminId,
    localGovVersion: 0,
    claimed: claim.governance,
    ownerSigningKeyB64: ownerKeyB64,
  });
  // Null unless the decision is to apply them. A list signed by the owner can still bring the
  // group then, without roles; one signed by an admin can't.
  const roles = governance.kind === "apply" ? governance : null;
  // The owner may always add. An admin needs roles that passed the check with the owner's key, and
  // is asked about one addition, this user, not about the others on the list.
  const mayAdd =
    signerId === adminId ||
    (roles !== null && canSignMetadata({ adminId, ...roles }, signerId, { added: [orvelId] }));
  if (!mayAdd) return "wait";
  const brought = await broughtGroup({ ...claim, members, adminId }, sender, roles);
  return enterGroup(received, claim, brought);
}

/** True for a list without the user, and for one from before the user left: the sender is told then. */
async function isOutOfGroup(
  identity: Identity,
  claim: GroupClaim,
  sender: Sender,
): Promise<boolean> {
  const { groupId, members, adminId, counts } = claim;
  // Null if no leaving is on record.
  const countWhenLeft = await countAtLeaving(groupId, adminId ?? "");
  const ownCount = counts?.people[identity.orvelId] ?? 1;
  if (members && !members.includes(identity.orvelId)) {
    // The owner has undone an invitation that may still be on its way.
    const isByOwner = sender.orvelId === adminId && isFoundingList(claim, sender, adminId);
    // Without a leaving on record the count must be at least 2; after leaving at 3 it must be at
    // least 4. Say the owner invites at 1 and takes it back at 2: the 2 is noted, and the
    // invitation that arrives late with 1 is refused further down.
    if (isByOwner && ownCount > Math.max(1, countWhenLeft ?? 0)) {
      await noteLeftGroup({ id: groupId, adminId }, ownCount);
    }
    return true;
  }
  // After leaving at 3, a list that counts the user at 4 is a new invitation, while one at 3 is
  // old. A message without a list can't prove a new invitation, so its sender is told as well.
  if (countWhenLeft === null || (members && ownCount > countWhenLeft)) return false;
  await answerAsLeft(identity, claim, sender.orvelId, countWhenLeft);
  return true;
}

/** The user may want to be asked first: until then it is an invitation. */
async function enterGroup(
  received: ReceivedEnvelope,
  claim: GroupClaim,
  brought: Group,
): Promise<Group> {
  const { requireGroupApproval: needsApproval, leftGroupIds, set } = usePreferences.getState();
  const group = { ...brought, pending: needsApproval || undefined };
  await saveGroup(group);
  showGroup(group);
  // The user is in the group again, so its ID leaves this list. The group is already saved, and a
  // failure here doesn't undo that.
  if (leftGroupIds.includes(group.id)) {
    await set(
      "leftGroupIds",
      leftGroupIds.filter((id) => id !== group.id),
    ).catch(() => {});
  }
  if (needsApproval) await noticePendingInvite(received, claim, group);
  return group;
}

/** The group as the sender has signed it. */
async function broughtGroup(
  claim: GroupClaim & { members: string[]; adminId: string },
  { orvelId: signerId, signingKeyB64 }: Sender,
  roles: GovernanceClaim | null,
): Promise<Group> {
  const { groupId, members, adminId } = claim;
  const name = shortenedName(claim.groupName);
  const counts = countsOf({ name, members, counts: claim.counts ?? undefined });
  const avatarImage = claim.avatarImage
    ? await saveGroupAvatarToFile(groupId, claim.avatarImage)
    : undefined;
  // Whoever brings the picture brings it to a phone that has none.
  const pictureCount = avatarImage || !claim.hasPicture ? counts.picture : 0;
  // With a picture announced but not kept, its count is 0, so one that comes later with count 3 is
  // still newer. `ownerKeyB64` is set just for a list the owner signed: the key at hand is the
  // sender's, and an admin's would be the wrong one to remember.
  const group: Group = {
    id: groupId,
    name,
    members,
    createdAt: claim.createdAt ?? Date.now(),
    adminId,
    adminSig: claim.adminSig ?? undefined,
    adminSigBy: signerId,
    rosterVersion: claim.rosterVersion,
    counts: { ...counts, ...infoCounts(counts.name, pictureCount) },
    countsSig: ownersCountsSig(claim),
    avatarColor: claim.avatarColor ?? undefined,
    avatarImage,
    ...(roles && {
      admins: roles.admins.length > 0 ? roles.admins : undefined,
      moderators: roles.moderators.length > 0 ? roles.moderators : undefined,
      permissions: roles.permissions,
      govSig: roles.govSig,
      govVersion: roles.govVersion,
    }),
    ...(signerId === adminId && { ownerKeyB64: signingKeyB64 ?? undefined }),
  };
  // Compared with a blank group, so that the name, the members and a kept picture are noted as
  // changes made by the signer.
  const unknown = { ...group, name: "", members: [], counts: undefined };
  const brought = { name, counts: countsOf(group), takesPicture: avatarImage !== undefined };
  return { ...group, counts: noteChanges(unknown, brought, signerId) };
}

/**
 * The notice stands in the chat with the sender. Its ID depends on the group alone, so a repeated
 * invitation uses the same one. Any failure is swallowed, since the invitation itself was saved
 * before.
 */
async function noticePendingInvite(
  { contact }: ReceivedEnvelope,
  { senderName }: GroupClaim,
  { id, name }: Group,
): Promise<void> {
  const { orvelId: chatId } = contact;
  const messageId = `group-invite-${id}`;
  try {
    // Who was removed is in no list, and this would stand where nobody can read it.
    await useContacts.getState().addContact({ ...contact, name: senderName });
    await useMessages.getState().append({
      id: messageId,
      chatId,
      direction: "in",
      body: `[group_invite:${id}]`,
      createdAt: Date.now(),
      type: "text",
      senderId: chatId,
    });
    const text = await translateOffScreen("chat.groupInviteNotification", { group: name });
    await showIncomingNotifications(chatId, contact.name, [{ text, message: { id: messageId } }]);
  } catch {}
}

async function takeBody(
  group: Group,
  claim: GroupClaim,
  received: ReceivedEnvelope,
  receipt: Receipt,
  isLate: boolean,
): Promise<GroupOutcome> {
  const { orvelId: senderId } = received.contact;
  const { body, isSilent } = claim;
  if (!isHeard(group, claim, senderId)) return "noted";
  const vote = parseVote(body);
  // Votes come before the check for "send", so a member who may not write can still vote if heard.
  // One that isn't counted is just noted.
  if (vote) {
    const { pollId, option, commitment } = vote;
    const { receiveVote } = usePollsStore.getState();
    const isCounted = await receiveVote(pollId, option, commitment, group.id, receipt);
    return isCounted ? "stored" : "noted";
  }
  if (!can(group, senderId, "send") || (await isOfBlockedTime(received, claim))) return "noted";
  const text = fromGroupText(body);
  const senderName = await shownNameOf(senderId, claim);
  const content = { ...claim, senderName, body: text };
  // Earlier texts that this one names and that aren't here. They travel in the receipt, so the gap
  // is recorded along with the message.
  const missingTexts = await missingOf([namedBy(claim, received, group.id)], received);
  const whole = { ...receipt, missingTexts };
  const message = await storeGroupMessage(received, content, group, whole, isLate);
  // Without a stored message there is nothing to notify of, yet the outcome stays "stored".
  if (message) notifyOf(senderId, [{ group, senderName, text, message, isSilent }]);
  return "stored";
}
