/*
 * Checks the untyped records of a backup field by field and builds contacts, groups, messages and
 * smaller entries from them. Each converter first settles what the record can't do without and
 * gives null if that fails; the remaining fields fall back to a default one by one. The maps of
 * times and timers lose only their bad entries. Nothing is stored here: the callers drop the nulls
 * and pass on the rest.
 */
import { keyMatchesOrvelId } from "@/crypto/orvelId";
import { type PastText, type RestoredGroup, reactionsOf, type TakenBack } from "@/db/local";
import { canonicalRelay, relayRefFromOnion } from "@/net/relay";
import { relayNow } from "@/net/relayClock";
import { files } from "@/platform/files";
import type { Contact } from "@/types/contact";
import type { Group, GroupCounts } from "@/types/group";
import { DELIVERY_STATUSES, type KeptMessage } from "@/types/message";
import { tryFromB64 } from "@/utils/encoding";
import { isCount, isRecord, isText, isTime, wholeTime } from "@/utils/json";
import { toAbsoluteMediaUri } from "@/utils/mediaPaths";
import { isGroupId, isPersonId } from "../groups/ids";
import { parsePermissions } from "../groups/roles";
import { withoutMedia } from "./mediaMarkers";
import { type BackupMessage, toBackupContact, toBackupGroup } from "./records";

/**
 * What a backup says, as the app has it. A value without a meaning is replaced, and null stands for
 * what nobody could use: no file may make the app unusable.
 */

const KEY_BYTES = 32;
/**
 * Text that decodes from base64 to exactly 32 bytes; anything else, of whatever type, is no key.
 */
const isKey = (value: unknown): value is string => tryFromB64(value, KEY_BYTES) !== null;

/**
 * One entry that isn't text fails the whole list, while peopleOf drops just the bad entries.
 */
const isTexts = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText);
/** Earlier versions let in members who are no people. */
const peopleOf = (value: unknown): string[] | undefined =>
  Array.isArray(value) ? value.filter(isPersonId) : undefined;

export const textOr = <T>(value: unknown, otherwise: T): string | T =>
  isText(value) ? value : otherwise;
/**
 * The fallback may be of another type, so callers choose between a time such as now and null or
 * undefined.
 */
export const timeOr = <T>(value: unknown, otherwise: T): number | T =>
  isTime(value) ? value : otherwise;
const versionOf = (value: unknown): number | undefined => (isCount(value) ? value : undefined);

/** Inline data, or the name of a preset: an address would be asked for it. */
const avatarOr = (value: unknown): string | null =>
  isText(value) && (value.startsWith("data:image/") || !/[:/\\]/.test(value)) ? value : null;

/**
 * The id and its public key are indispensable. All else has a fallback: without a name the id is
 * shown, and a bad signing key is left out.
 */
export function toContact(record: unknown): Contact | null {
  if (!isRecord(record)) return null;
  const { orvelId, publicKeyB64, signingPublicKeyB64, relayOnion } = record;
  if (!isPersonId(orvelId) || !isKey(publicKeyB64)) return null;
  // The id must belong to the key; otherwise a contact would stand under an id with somebody
  // else's key.
  if (!keyMatchesOrvelId(publicKeyB64, orvelId)) return null;
  // The record is still unchecked when it is spread, so the checked fields must come after it to
  // overwrite what it brought. A field that isn't set again here goes through as the file has it.
  return {
    ...toBackupContact(record as unknown as Contact),
    signingPublicKeyB64: isKey(signingPublicKeyB64) ? signingPublicKeyB64 : undefined,
    name: textOr(record.name, orvelId),
    profileName: textOr(record.profileName, null),
    nickname: textOr(record.nickname, null),
    addedAt: timeOr(record.addedAt, Date.now()),
    color: textOr(record.color, undefined),
    avatarImage: avatarOr(record.avatarImage),
    status: textOr(record.status, undefined),
    mutedUntil: timeOr(record.mutedUntil, null),
    relayOnion: canonicalRelay(relayRefFromOnion(relayOnion))?.onion ?? null,
    caps: isTexts(record.caps) ? record.caps : null,
    profile: record.profile === "work" ? "work" : "personal",
  };
}

/** A picture of this phone's own, if it is still there: a backup carries none. */
export async function findPicture(value: unknown): Promise<string | null> {
  if (!isText(value) || value === "") return null;
  const uri = toAbsoluteMediaUri(value);
  // The prefix alone isn't enough: a path with ".." can start in the documents directory and still
  // lead out of it.
  if (!uri.startsWith(files.documentDirectory) || uri.includes("..")) return null;
  // A lookup that fails counts as a picture that is gone, so restoring goes on without it.
  const { exists } = await files.info(uri).catch(() => ({ exists: false }));
  return exists ? uri : null;
}

/**
 * name and picture may be missing and then count as info, keptOut as empty: { people: {}, info: 2
 * } passes. The defaults serve the check only and aren't written into the value. One bad count
 * makes toGroup leave out all of them.
 */
const isCounts = (value: unknown): value is GroupCounts => {
  if (!isRecord(value)) return false;
  const { people, info, name = info, picture = info, keptOut = {} } = value;
  return (
    [info, name, picture].every(isCount) &&
    [people, keptOut].every((each) => isRecord(each) && Object.values(each).every(isCount))
  );
};

/**
 * Never fails: something that is no record gives an empty one, and an entry without a valid time
 * is dropped alone.
 */
const timesOf = (value: unknown): Record<string, number> =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).filter((entry): entry is [string, number] =>
      isTime(entry[1]),
    ),
  );

/**
 * Needs a group id, a name and a list of members. The list may end up empty once those who are no
 * people are gone; only a value that is no list rejects the group.
 */
export async function toGroup(record: unknown): Promise<RestoredGroup | null> {
  if (!isRecord(record)) return null;
  const { id, name, createdAt, permissions, counts } = record;
  const members = peopleOf(record.members);
  if (!isGroupId(id) || !isText(name) || !members) return null;
  // Takes the filtered members, not the file's own, since the spread below carries them into the
  // result.
  const group = toBackupGroup({ ...record, members } as unknown as Group);
  return {
    ...group,
    createdAt: timeOr(createdAt, Date.now()),
    avatarColor: textOr(record.avatarColor, undefined),
    avatarImage: (await findPicture(record.avatarImage)) ?? undefined,
    adminId: textOr(record.adminId, undefined),
    adminSig: textOr(record.adminSig, undefined),
    govSig: textOr(record.govSig, undefined),
    govVersion: versionOf(record.govVersion),
    rosterVersion: versionOf(record.rosterVersion),
    admins: peopleOf(record.admins),
    moderators: peopleOf(record.moderators),
    permissions: parsePermissions(permissions) ?? undefined,
    counts: isCounts(counts) ? counts : undefined,
    membersSince: timesOf(record.membersSince),
  };
}

/**
 * The keys must be people's ids as well; timesOf checks just the values.
 */
export const toUnheard = (record: unknown): Record<string, number> =>
  Object.fromEntries(Object.entries(timesOf(record)).filter(([id]) => isPersonId(id)));

/**
 * No field has a sensible default here, so a single bad one drops the entry.
 */
export function toPastText(record: unknown): PastText | null {
  if (!isRecord(record)) return null;
  const { chatId, id, sentAt } = record;
  if (!isPersonId(chatId) || !isText(id) || !isTime(sentAt)) return null;
  return { chatId, id, sentAt };
}

export function toTakenBack(record: unknown): TakenBack | null {
  if (!isRecord(record)) return null;
  const { messageId, peerId, deletedAt } = record;
  if (!isText(messageId) || !isPersonId(peerId) || !isTime(deletedAt)) return null;
  return { messageId, peerId, deletedAt };
}

/** The longest that one can choose. */
const MAX_TIMER_S = 30 * 86_400;

/** How long the messages of each chat last, in seconds. */
export function toTimers(record: unknown): Record<string, number> {
  const entries = Object.entries(isRecord(record) ? record : {});
  // Above 0 and up to 2 592 000 seconds. A longer timer isn't shortened but left out, and its chat
  // then has no entry.
  const isTimer = (entry: [string, unknown]): entry is [string, number] =>
    isTime(entry[1]) && entry[1] > 0 && entry[1] <= MAX_TIMER_S;
  return Object.fromEntries(entries.filter(isTimer));
}

/**
 * `note` stands where an attachment was. `backupAt` is by the clock of the phone before, epoch ms: this
 * one's may be behind.
 */
export function toMessage(
  record: unknown,
  note: string,
  backupAt = Date.now(),
): KeptMessage | null {
  if (!isRecord(record)) return null;
  const { id, chatId, direction } = record as Partial<BackupMessage>;
  // Relays and peers may have told others than whole ones, which stand there as they were told.
  const createdAt = wholeTime(record.createdAt);
  // Null, 0 or nothing means that the message has no end. An end that is given but can't be read
  // also becomes null here, and the check against the clock below tells the two apart.
  const expiresAt = record.expiresAt ? wholeTime(record.expiresAt) : null;
  if (!isText(id) || !isText(chatId) || createdAt === null) return null;
  if (direction !== "in" && direction !== "out") return null;
  // An unreadable end counts as 0 and so as long past: such a message is dropped, not kept for
  // ever.
  if (record.expiresAt && (expiresAt ?? 0) <= Date.now()) return null;
  const { text, hadMedia } = withoutMedia(textOr(record.body, ""));
  // Media may be flagged on the record or show only as markers in the body. Either way the message
  // becomes plain text with no attachments: "hello" and the note "(lost)" give two lines, and an
  // empty body gives the note alone.
  const hadAttachment = record.attachment === true || hadMedia;
  return {
    id,
    chatId,
    direction,
    body: hadAttachment ? [text, note].filter(Boolean).join("\n") : text,
    createdAt: Math.min(createdAt, backupAt), // one of tomorrow would stay below all others
    sentAt: isTime(record.sentAt) ? Math.min(record.sentAt, relayNow()) : undefined,
    writtenAt: isTime(record.writtenAt) ? record.writtenAt : undefined,
    type: hadAttachment ? "text" : textOr(record.type, "text"),
    ...(hadAttachment && { attachments: [] }),
    senderId: textOr(record.senderId, null),
    replyToId: textOr(record.replyToId, null),
    reactions: reactionsOf(record.reactions),
    starred: record.starred === true,
    pinned: record.pinned === true,
    deleted: record.deleted === true,
    expiresAt,
    lifetimeMs: isTime(record.lifetimeMs) ? record.lifetimeMs : null,
    deliveryStatus: DELIVERY_STATUSES.find((one) => one === record.deliveryStatus) ?? "sent",
  };
}
