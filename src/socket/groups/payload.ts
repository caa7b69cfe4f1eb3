import type { Identity } from "@/crypto/identity";
import { sha256 } from "@/crypto/primitives";
import { toDataUri } from "@/platform/files/avatarData";
import type { GovernanceClaim } from "@/store/groups/decisions";
import { isGroupId, isPersonId } from "@/store/groups/ids";
import { parsePermissions } from "@/store/groups/roles";
import {
  countOf,
  countsOf,
  type InfoCounts,
  infoCounts,
  leavingCountOf,
  MAX_GROUP_MEMBERS,
  parseCounts,
  parseInfoCounts,
} from "@/store/groups/roster";
import { computeRosterHash, isLarge } from "@/store/groups/signing";
import { useIdentity } from "@/store/identity";
import type { Group, GroupCounts } from "@/types/group";
import type { FormerPlace } from "@/types/message";
import { toB64Url, utf8 } from "@/utils/encoding";
import { isCount, isNumber, isRecord, isText } from "@/utils/json";
import { lineOf, parseAfter, parseFormerPlace } from "../receiving/payload";

/** What every message to a group carries, and what is believed of it on arrival. */

export const GROUP_META_BODY = "[group:meta]";
export const GROUP_LEFT_BODY = "[group:left]";
export const GROUP_DISSOLVED_BODY = "[group:dissolved]";

const CONTROL_BODIES = [GROUP_META_BODY, GROUP_LEFT_BODY, GROUP_DISSOLVED_BODY];

/** What changes the group itself. All else is shown. */
export const isControlBody = (body: string): boolean => CONTROL_BODIES.includes(body);

/** The envelope's id: the same at every attempt, so that nobody gets a message twice. */
export const groupMessageId = (bubbleId: string, recipientOrvelId: string): string =>
  toB64Url(sha256(utf8(`${bubbleId}\n${recipientOrvelId}`)));

export interface GroupContent {
  body: string;
  msgType?: string | null;
  mediaUri?: string | null;
  /** By which the members find the poll again when they vote. */
  pollId?: string;
  /**
   * The bubble of our text before it. A member has that under the id that `groupMessageId` gives, and a
   * poll under this one.
   */
  after?: string;
  formerPlace?: FormerPlace;
  /** Nobody shall be notified of it. */
  silent?: boolean;
  left?: boolean;
  dissolve?: { adminId: string; dissolveSig: string };
}

/**
 * The same for all members, so that it is stored once: name and photo of the sender are filled in as
 * it leaves. `withPicture`: the group's own goes once on each connection.
 */
export async function groupPayload(
  { orvelId }: Identity,
  group: Group,
  content: GroupContent,
  withPicture = false,
): Promise<string> {
  const { id, name, members, createdAt, adminId, adminSig, adminSigBy, govSig } = group;
  const { displayName, avatarColor } = useIdentity.getState();
  const { body, msgType = null, mediaUri = null, pollId, after, formerPlace } = content;
  const { left, dissolve, silent } = content;
  const hasList = !isLarge(group) || body === GROUP_META_BODY;
  const people = left ? { [orvelId]: leavingCountOf(group, orvelId) } : countsOfAll(group);
  const counts = countsOf(group);
  return JSON.stringify({
    type: "group_msg",
    groupId: id,
    groupName: name,
    ...(hasList && { members }),
    ...(isLarge(group) && {
      rosterHash: computeRosterHash(members),
      rosterVersion: group.rosterVersion ?? 1,
    }),
    counts: {
      info: counts.info,
      name: counts.name,
      picture: counts.picture,
      hasPicture: Boolean(group.avatarImage),
      ...((hasList || left) && { people }),
      ...(hasList && { ownerSig: group.countsSig }),
    },
    groupCreatedAt: createdAt,
    adminId,
    adminSig,
    ...(adminSigBy && adminSigBy !== adminId && { metaSignerId: adminSigBy }),
    ...(govSig && {
      admins: group.admins ?? [],
      moderators: group.moderators ?? [],
      permissions: group.permissions,
      govSig,
      govVersion: group.govVersion,
    }),
    groupAvatarColor: group.avatarColor ?? null,
    groupAvatarImage: withPicture ? await toDataUri(group.avatarImage) : null,
    ...(dissolve && {
      dissolved: true,
      dissolveAdminId: dissolve.adminId,
      dissolveSig: dissolve.dissolveSig,
    }),
    ...(left && { left }),
    senderId: orvelId,
    senderName: displayName,
    senderColor: avatarColor,
    senderImage: null,
    body,
    msgType,
    mediaUri,
    ...(pollId && { pollId }),
    ...(silent && { silent }),
    after,
    ...(formerPlace && { formerPlace }),
  });
}

const countsOfAll = (group: Group): Record<string, number> => {
  const known = new Set([...group.members, ...Object.keys(group.counts?.people ?? {})]);
  return Object.fromEntries(Array.from(known, (id) => [id, countOf(group, id)]));
};

/** What a message says of its group. Whether it is true is still to be found out. */
export interface GroupClaim {
  groupId: string;
  /** As it was signed: it may be too long to be kept. */
  groupName: string;
  /** Null where the message carries no list. */
  members: string[] | null;
  counts: GroupCounts | null;
  /** From an app whose lists have none. */
  isUncounted: boolean;
  infoCounts: InfoCounts;
  /** The owner's, over the counts. */
  countsSig: string | null;
  hasPicture: boolean;
  rosterHash: string | null;
  rosterVersion: number;
  createdAt: number | null;
  adminId: string | null;
  adminSig: string | null;
  /** The owner, or who signed in the owner's place. */
  signerId: string | null;
  governance: GovernanceClaim | null;
  avatarColor: string | null;
  /** A data URI. */
  avatarImage: string | null;
  dissolveSig: string | null;
  hasLeft: boolean;
  /** Of whoever leaves. */
  leavingCount: number | null;
  senderName: string;
  body: string;
  msgType: string | null;
  pollId: string | null;
  isSilent: boolean;
  formerPlace: FormerPlace | null;
  /** The id that the sender's text before it has there. */
  after: string | null;
}

const MAX_PICTURE_LENGTH = 600_000;

function parseIds(value: unknown): string[] | null {
  if (!Array.isArray(value) || value.length > MAX_GROUP_MEMBERS) return null;
  return value.every(isPersonId) && new Set(value).size === value.length ? value : null;
}

const countsPeople = ({ people }: Record<string, unknown>): boolean =>
  isRecord(people) && Object.keys(people).every(isPersonId);

function parseGovernance(fields: Record<string, unknown>): GovernanceClaim | null {
  const { govSig, govVersion } = fields;
  const admins = parseIds(fields.admins ?? []);
  const moderators = parseIds(fields.moderators ?? []);
  const permissions = parsePermissions(fields.permissions);
  if (!isText(govSig) || !Number.isSafeInteger(govVersion)) return null;
  return admins && moderators && permissions
    ? { admins, moderators, permissions, govSig, govVersion: Number(govVersion) }
    : null;
}

/** Null for what is no message to a group. No other field costs its text: what can't be is left out. */
export function parseGroupClaim(
  fields: Record<string, unknown>,
  senderId: string,
): GroupClaim | null {
  const { groupId, groupName, adminId, metaSignerId, body, groupAvatarImage: image } = fields;
  if (!isGroupId(groupId) || !isText(body)) return null;
  const members = parseIds(fields.members);
  const owner = isPersonId(adminId) ? adminId : null;
  const told = isRecord(fields.counts) ? fields.counts : {};
  const left = isRecord(told.people) ? told.people[senderId] : null;
  return {
    groupId,
    groupName: isText(groupName) ? groupName : "",
    members,
    counts: members && countsPeople(told) ? parseCounts(told, members) : null,
    isUncounted: fields.counts === undefined,
    infoCounts: parseInfoCounts(told) ?? infoCounts(0, 0),
    countsSig: isText(told.ownerSig) ? told.ownerSig : null,
    hasPicture: told.hasPicture === true,
    rosterHash: isText(fields.rosterHash) ? fields.rosterHash : null,
    // One that is too large to be counted up stays: the next list must still fit its signature.
    rosterVersion: Number.isInteger(fields.rosterVersion) ? Number(fields.rosterVersion) : 1,
    createdAt: isNumber(fields.groupCreatedAt) ? fields.groupCreatedAt : null,
    adminId: owner,
    adminSig: isText(fields.adminSig) ? fields.adminSig : null,
    signerId: isPersonId(metaSignerId) ? metaSignerId : owner,
    governance: parseGovernance(fields),
    avatarColor: isText(fields.groupAvatarColor) ? fields.groupAvatarColor.slice(0, 32) : null,
    avatarImage: isText(image) && image.length <= MAX_PICTURE_LENGTH ? image : null,
    dissolveSig:
      fields.dissolved === true && fields.dissolveAdminId === senderId && isText(fields.dissolveSig)
        ? fields.dissolveSig
        : null,
    hasLeft: fields.left === true,
    leavingCount: isCount(left) ? left : null,
    senderName: lineOf(fields.senderName) || senderId.slice(0, 8),
    body,
    msgType: isText(fields.msgType) ? fields.msgType.slice(0, 32) : null,
    pollId: isText(fields.pollId) ? fields.pollId : null,
    isSilent: fields.silent === true,
    formerPlace: parseFormerPlace(fields.formerPlace),
    after: parseAfter(fields.after),
  };
}
