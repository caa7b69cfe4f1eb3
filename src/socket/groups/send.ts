import { signGroupDissolve } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import {
  enqueueOutboxBatch,
  enqueueTogether,
  forSentMessages,
  getGroup,
  guardProfile,
  isUnanswered,
  type JobBatch,
  loadGroups,
  loadOrphanedOfChat,
  loadWaitingAnswer,
  mayRepeat,
  membershipsOf,
  noteAnswered,
  perProfile,
  previousText,
  type SentSince,
  tryForProfile,
} from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { findPeer } from "@/store/contacts";
import type { Announcement, Readers } from "@/store/groups/announcements";
import { can, isMember } from "@/store/groups/roles";
import { countOf } from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import { useMessages } from "@/store/messages";
import { storeOwnVote } from "@/store/polls";
import { isDuress } from "@/store/shownData";
import type { Group } from "@/types/group";
import type { Message } from "@/types/message";
import type { NewJob } from "@/types/queue";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { sharedWork } from "@/utils/sharedWork";
import { toGroupText } from "../bodyMarkers";
import { flushOutbox, sendSoon } from "../outbox/flush";
import { isOutboxJobExpired, steeringJobId } from "../outbox/jobs";
import { formerPlaceOf, type GroupResend, textOfSent } from "../outbox/retryMessage";
import { isConnected } from "../relaySocket";
import { endWait, untilAnswered } from "./firstAnswers";
import {
  GROUP_DISSOLVED_BODY,
  GROUP_LEFT_BODY,
  GROUP_META_BODY,
  type GroupContent,
  groupMessageId,
  groupPayload,
  isControlBody,
} from "./payload";
import { maySayRemoved, removalNotice } from "./removalNotice";

/**
 * A group exists only on its members' phones. A message to it is one job of the outbox for each of
 * them, and takes the ways that every message takes.
 */

export { GROUP_LEFT_BODY } from "./payload";

export interface OutgoingGroupMessage {
  identity: Identity;
  groupId: string;
  plaintext: string;
  /** In the bubble, where `plaintext` also names the media that stand there beside it. */
  bubbleText?: string;
  /** The caller shows the bubble, under `bubbleId`, or there is none. */
  skipLocalAppend?: boolean;
  bubbleId?: string;
  /** Outside the group. */
  alsoTo?: readonly string[];
  msgType?: string | null;
  mediaUri?: string | null;
  pollId?: string;
  silent?: boolean;
  /** Stays on this phone. */
  replyToId?: string;
  /** Called once the bubble is stored, with what sends it. */
  onStored?: () => void;
}

/** The groups whose picture has gone out since the engine connected. */
export const groupAvatarSentTo = perProfile(() => new Set<string>());

export const forgetGroupAvatarSent = (groupId: string): void =>
  void groupAvatarSentTo().delete(groupId);

async function needGroup(groupId: string): Promise<Group> {
  const group = await getGroup(groupId);
  if (!group) throw new Error("group_not_found");
  if (group.removed) throw new Error("group_removed");
  return group;
}

async function needGroupToWrite({ orvelId }: Identity, groupId: string): Promise<Group> {
  const group = await needGroup(groupId);
  // Nobody would show it.
  if (!can(group, orvelId, "send")) throw new Error("group_admins_only");
  return group;
}

/**
 * A list counts only with the signature of the one who brings it. So whatever the owner writes tells
 * those whom an admin's change hasn't reached.
 */
function signedToSend(identity: Identity, group: Group): Group {
  const { orvelId } = identity;
  const { adminId = orvelId, adminSig, adminSigBy = adminId, countsSig } = group;
  const isSigned = adminSig && adminSigBy === orvelId && countsSig;
  return adminId === orvelId && !isSigned ? { ...group, ...signMetadata(identity, group) } : group;
}

interface Recipients extends Readers {
  bubbleId?: string;
  createdAt?: number;
}

async function jobsFor(
  identity: Identity,
  group: Group,
  content: GroupContent,
  recipients: Recipients,
): Promise<JobBatch> {
  const { bubbleId = randomUuid(), removes = [], alsoTo = [], onlyTo, createdAt } = recipients;
  const { doubted = [] } = recipients;
  const { id: groupId, members } = group;
  const isSteering = isControlBody(content.body);
  // A change takes the place of one that waits, and may overtake another: each tells all.
  const isChange = content.body === GROUP_META_BODY;
  const withPicture =
    (isChange || (!onlyTo && !groupAvatarSentTo().has(groupId))) &&
    !content.left &&
    !content.dissolve;
  // Of a group that is gone here it says what another one has told: see `answerAsLeft`.
  const signed = content.left ? group : signedToSend(identity, group);
  const payload = await groupPayload(identity, signed, content, withPicture);
  if (withPicture && !onlyTo) groupAvatarSentTo().add(groupId);
  const ids = new Set(onlyTo ?? [...members, ...removes, ...alsoTo]);
  for (const id of [identity.orvelId, ...doubted]) ids.delete(id);
  /** Null for nothing at all. */
  const asToldTo = (id: string): Group | null =>
    !isChange || isMember(group, id) || removes.includes(id)
      ? group
      : removalNotice(identity, group, id, recipients.knownRoles);
  const jobsOf = async (recipientOrvelId: string): Promise<NewJob[]> => {
    const told = asToldTo(recipientOrvelId);
    if (!told) return [];
    const job: NewJob = {
      jobId: isSteering
        ? steeringJobId(content.body, groupId, recipientOrvelId)
        : groupMessageId(bubbleId, recipientOrvelId),
      msgId: groupMessageId(bubbleId, recipientOrvelId),
      recipientOrvelId,
      recipientPubkeyB64: (await findPeer(recipientOrvelId))?.publicKeyB64 ?? "",
      payload: told === group ? "" : await groupPayload(identity, told, content),
      kind: "group",
      groupId,
      createdAt,
      bubbleId,
    };
    return [job];
  };
  const jobs = await Promise.all(Array.from(ids, jobsOf));
  return { payloadId: randomUuid(), payload, jobs: jobs.flat() };
}

const bubbleOf = (message: OutgoingGroupMessage, id: string): Message => ({
  id,
  chatId: message.groupId,
  direction: "out",
  body: message.bubbleText ?? message.plaintext,
  createdAt: Date.now(),
  type: message.msgType ?? "text",
  mediaUri: message.mediaUri ?? null,
  replyToId: message.replyToId ?? null,
  deliveryStatus: "pending",
});

const contentOf = (message: OutgoingGroupMessage): GroupContent => {
  const { plaintext, msgType, mediaUri, pollId, silent } = message;
  const isInline = mediaUri?.startsWith("data:"); // stands in the text: twice it may be too large to leave
  return {
    body: toGroupText(plaintext),
    msgType,
    mediaUri: isInline ? null : mediaUri,
    pollId,
    silent,
  };
};

const newContentOf = async (
  message: OutgoingGroupMessage,
  bubbleId: string,
): Promise<GroupContent> => ({
  ...contentOf(message),
  after: await previousText({ chatId: message.groupId, id: bubbleId }),
});

/**
 * Completes once the message is stored, with what sends it. Fails with "group_not_found",
 * "group_removed" or "group_admins_only".
 */
export async function sendGroupMessage(message: OutgoingGroupMessage): Promise<void> {
  const { identity, groupId, skipLocalAppend, onStored } = message;
  const bubbleId = message.bubbleId ?? randomUuid();
  const bubble = bubbleOf(message, bubbleId);
  const { append } = useMessages.getState();
  const show = (jobs?: JobBatch) => append(bubble, jobs).then(onStored);
  if (isDuress()) return skipLocalAppend ? undefined : show();
  await runForProfile(identity.secretKey.slot, async () => {
    // Messages keep the order in which they were written.
    const hasToWait = await inTurn(locks.sendingTo(groupId), async () => {
      const group = await needGroupToWrite(identity, groupId);
      if (await isUnanswered(groupId)) {
        if (!skipLocalAppend) await show();
        return true;
      }
      const { alsoTo } = message;
      const content = await newContentOf(message, bubbleId);
      const jobs = await jobsFor(identity, group, content, { bubbleId, alsoTo });
      if (skipLocalAppend) await enqueueOutboxBatch(jobs);
      else await show(jobs);
      await endWithoutJobs(bubble, jobs);
      return false;
    });
    if (hasToWait) await sendOnceAnswered(identity, groupId);
  });
  sendSoon(identity);
}

/** Alone in the group: nobody has to get it. */
async function endWithoutJobs({ chatId, id }: Message, { jobs }: JobBatch): Promise<void> {
  if (jobs.length === 0) await useMessages.getState().updateDelivery(chatId, id, "sent");
}

const shareWaiting = sharedWork<void>();

export const sendOnceAnswered = (identity: Identity, groupId: string): Promise<void> =>
  shareWaiting(`${identity.orvelId} ${groupId}`, async () => {
    const checkProfile = guardProfile();
    await untilAnswered(groupId);
    checkProfile();
    await sendAllWaiting(identity, groupId);
  });

/**
 * All that was written before the group had answered, also before the app was closed. Only then texts leave
 * at once, or one could overtake another that is about to wait.
 */
async function sendAllWaiting(identity: Identity, groupId: string): Promise<void> {
  const checkProfile = guardProfile();
  await inTurn(locks.sendingTo(groupId), async () => {
    checkProfile();
    for (const message of await loadOrphanedOfChat(groupId)) {
      await sendWaiting(identity, message).catch(() => {
        checkProfile();
        return useMessages.getState().updateDelivery(groupId, message.id, "failed");
      });
    }
    await noteAnswered(groupId);
  });
  sendSoon(identity);
}

/** A member has told what the backup doesn't know. */
export async function noteAnswer(identity: Identity, groupId: string): Promise<void> {
  if (endWait(groupId) || !(await isUnanswered(groupId))) return;
  void sendAllWaiting(identity, groupId)
    .then(() => endWait(groupId)) // one that has begun meanwhile
    .catch(() => {}); // the next answer or text sees to it
}

async function sendWaiting(identity: Identity, message: Message): Promise<void> {
  const { id: bubbleId, chatId: groupId, type: msgType, mediaUri = null } = message;
  const text = textOfSent(message);
  if (text === null) return; // its files have yet to reach a relay
  if (isOutboxJobExpired(message.createdAt, Date.now())) throw new Error("too late");
  const group = await needGroupToWrite(identity, groupId);
  const sent = asSent({ identity, groupId, bubbleId, text, msgType, mediaUri });
  const jobs = await jobsFor(identity, group, await newContentOf(sent, bubbleId), { bubbleId });
  await enqueueOutboxBatch(jobs);
  await endWithoutJobs(message, jobs);
}

/** For a reply in a notification: Android ends the process soon after it. */
export async function sendToGroup(
  identity: Identity,
  groupId: string,
  text: string,
): Promise<void> {
  await sendGroupMessage({ identity, groupId, plaintext: text });
  if (isConnected()) await flushOutbox(identity);
}

type PostPart = GroupResend & Pick<OutgoingGroupMessage, "bubbleText" | "silent">;

const asSent = ({ text, ...message }: PostPart): OutgoingGroupMessage => ({
  ...message,
  plaintext: text,
  ...(message.msgType === "poll" && { pollId: message.bubbleId }),
});

/** A failed message once more, under the bubble that is there. Who has got it doesn't get it again. */
export async function resendToGroup(message: GroupResend): Promise<boolean> {
  if (!(await getGroup(message.groupId))) return false;
  await sendGroupMessage({ ...asSent(message), skipLocalAppend: true });
  return true;
}

/** One that takes the place of another that waits costs nothing. */
const mayRepeatList = async (
  groupId: string,
  memberId: string,
  version: string | number = "",
): Promise<boolean> =>
  (await loadWaitingAnswer(steeringJobId(GROUP_META_BODY, groupId, memberId))) !== null ||
  mayRepeat(memberId, `${groupId} ${version}`);

/**
 * To somebody whose phone may have missed a change, or that they are out. Only the one who signed a list
 * can bring it.
 */
const repeatList = (identity: Identity, groupId: string, orvelId: string): Promise<void> =>
  inTurn(locks.group(groupId), async () => {
    const group = await tryForProfile(getGroup(groupId));
    if (!group || group.removed || group.pending) return;
    const { members, adminId, adminSig, adminSigBy = adminId } = group;
    const isIn = members.includes(orvelId);
    const isOwnWord = isIn
      ? [adminId, adminSigBy].includes(identity.orvelId)
      : maySayRemoved(group, identity.orvelId, orvelId);
    if (!isOwnWord) return;
    if (!(await mayRepeatList(groupId, orvelId, isIn ? adminSig : countOf(group, orvelId)))) return;
    const onlyTo = [orvelId];
    await enqueueOutboxBatch(await announce(identity, group, { kind: "metadata", onlyTo }));
  });

/**
 * To a member whose phone may be a new one. Nothing that was written before they came. `createdAt`: the
 * place of the jobs among those that wait.
 */
export async function repeatToMember(
  identity: Identity,
  memberId: string,
  since: SentSince,
  createdAt: number,
): Promise<void> {
  for (const { id } of await loadGroups()) await repeatList(identity, id, memberId);
  for (const { groupId, knownSince } of await membershipsOf(memberId)) {
    const group = await tryForProfile(getGroup(groupId)); // a damaged one must not hold up the others
    if (!group || group.removed || group.pending) continue;
    const sinceKnown = { ...since, written: Math.max(since.written, knownSince) };
    await forSentMessages(groupId, memberId, sinceKnown, async (messages) => {
      const present = await getGroup(groupId);
      if (!present || !isMember(present, memberId)) return; // removed meanwhile
      const batches: JobBatch[] = [];
      for (const message of messages) {
        const { id: bubbleId, type: msgType, mediaUri = null } = message;
        const text = textOfSent(message);
        if (text === null) continue;
        const sent = asSent({ identity, groupId, bubbleId, text, msgType, mediaUri });
        const place = await formerPlaceOf(message, (id, type) =>
          type === "poll" ? id : groupMessageId(id, memberId),
        );
        const recipients = { bubbleId, onlyTo: [memberId], createdAt };
        const content = { ...contentOf(sent), ...place };
        batches.push(await jobsFor(identity, group, content, recipients));
      }
      await enqueueTogether(batches);
    });
  }
}

/** A part of a post that was written before. One that comes again under the same id shows nowhere twice. */
export const sendPostToGroup = (part: PostPart): Promise<void> => sendGroupMessage(asSent(part));

/** To be stored together with the change that it tells of. */
export async function announce(
  identity: Identity,
  group: Group,
  announcement: Announcement,
): Promise<JobBatch> {
  const { kind } = announcement;
  if (kind === "metadata") {
    return jobsFor(identity, group, { body: GROUP_META_BODY }, announcement);
  }
  if (kind === "left") {
    return jobsFor(identity, group, { body: GROUP_LEFT_BODY, left: true }, {});
  }
  const { id: groupId, createdAt } = group;
  const adminId = identity.orvelId;
  const statement = { groupId, adminId, createdAt };
  const dissolveSig = signGroupDissolve(statement, identity.signingSecretKey);
  const dissolve = { adminId, dissolveSig };
  return jobsFor(identity, group, { body: GROUP_DISSOLVED_BODY, dissolve }, {});
}

async function broadcast(
  identity: Identity,
  groupId: string,
  announcement: Announcement,
): Promise<void> {
  if (isDuress()) return;
  await runForProfile(identity.secretKey.slot, async () => {
    const group = await needGroup(groupId);
    if (announcement.kind === "dissolved" && group.adminId !== identity.orvelId) {
      throw new Error("not_group_admin");
    }
    await enqueueOutboxBatch(await announce(identity, group, announcement));
  });
  sendSoon(identity);
}

export const broadcastGroupMetadata = (
  identity: Identity,
  groupId: string,
  { alsoTo: removes }: { alsoTo?: readonly string[] } = {},
): Promise<void> => broadcast(identity, groupId, { kind: "metadata", removes });

export const broadcastGroupLeave = (identity: Identity, groupId: string): Promise<void> =>
  broadcast(identity, groupId, { kind: "left" });

export const broadcastGroupDissolve = (identity: Identity, groupId: string): Promise<void> =>
  broadcast(identity, groupId, { kind: "dissolved" });

interface GroupVote {
  identity: Identity;
  groupId: string;
  pollMessageId: string;
  optionIndex: number;
  commitment: string;
  nonceHex: string;
}

/** After `castVote`. The vote is stored with what sends it, so that it counts everywhere or nowhere. */
export async function sendGroupVote(vote: GroupVote): Promise<void> {
  const { identity, groupId, pollMessageId, optionIndex, commitment, nonceHex } = vote;
  if (isDuress()) return;
  await runForProfile(identity.secretKey.slot, async () => {
    const group = await needGroup(groupId);
    const body = `[vote:${pollMessageId}:${optionIndex}:${commitment}:${nonceHex}]`;
    const jobs = await jobsFor(identity, group, { body }, {});
    await storeOwnVote(groupId, pollMessageId, { optionIndex, nonceHex }, jobs);
  });
  sendSoon(identity);
}
