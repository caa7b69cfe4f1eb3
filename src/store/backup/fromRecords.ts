import { keyMatchesOrvelId } from "@/crypto/orvelId";
import { files } from "@/platform/files";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import { DELIVERY_STATUSES, type Message } from "@/types/message";
import { isNumber, isRecord, isText } from "@/utils/json";
import { toAbsoluteMediaUri } from "@/utils/mediaPaths";
import { type BackupMessage, hasMediaTag, toBackupContact, toBackupGroup } from "./records";

/** What a backup says, as the app has it. Null for what nobody could use. */

const isTexts = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText);

const textOr = <T>(value: unknown, otherwise: T): string | T => (isText(value) ? value : otherwise);
const numberOr = <T>(value: unknown, otherwise: T): number | T =>
  isNumber(value) ? value : otherwise;

/** Inline data, or the name of a preset: an address would be asked for it. */
const avatarOr = (value: unknown): string | null =>
  isText(value) && (value.startsWith("data:image/") || !/[:/\\]/.test(value)) ? value : null;

const reactionsOr = (value: unknown): Message["reactions"] =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value).filter((one): one is [string, string[]] => isTexts(one[1])),
      )
    : undefined;

export function toContact(record: unknown): Contact | null {
  if (!isRecord(record)) return null;
  const { orvelId, publicKeyB64 } = record;
  if (!isText(orvelId) || !isText(publicKeyB64)) return null;
  if (!keyMatchesOrvelId(publicKeyB64, orvelId)) return null;
  return {
    ...toBackupContact(record as unknown as Contact),
    signingPublicKeyB64: textOr(record.signingPublicKeyB64, undefined),
    name: textOr(record.name, orvelId),
    profileName: textOr(record.profileName, null),
    nickname: textOr(record.nickname, null),
    addedAt: numberOr(record.addedAt, Date.now()),
    color: textOr(record.color, undefined),
    avatarImage: avatarOr(record.avatarImage),
    status: textOr(record.status, undefined),
    mutedUntil: numberOr(record.mutedUntil, null),
    relayOnion: textOr(record.relayOnion, null),
    caps: isTexts(record.caps) ? record.caps : null,
    profile: record.profile === "work" ? "work" : "personal",
  };
}

/** A picture of this phone's own, if it is still there: a backup carries none. */
export async function findPicture(value: unknown): Promise<string | null> {
  if (!isText(value) || value === "") return null;
  const uri = toAbsoluteMediaUri(value);
  if (!uri.startsWith(files.documentDirectory) || uri.includes("..")) return null;
  const { exists } = await files.info(uri).catch(() => ({ exists: false }));
  return exists ? uri : null;
}

export async function toGroup(record: unknown): Promise<Group | null> {
  if (!isRecord(record)) return null;
  const { id, name, members, createdAt, admins, moderators, permissions, counts } = record;
  if (!isText(id) || !isText(name) || !isTexts(members)) return null;
  const group = toBackupGroup({ ...record, members } as unknown as Group);
  return {
    ...group,
    createdAt: numberOr(createdAt, Date.now()),
    avatarColor: textOr(record.avatarColor, undefined),
    avatarImage: (await findPicture(record.avatarImage)) ?? undefined,
    adminId: textOr(record.adminId, undefined),
    adminSig: textOr(record.adminSig, undefined),
    govSig: textOr(record.govSig, undefined),
    govVersion: numberOr(record.govVersion, undefined),
    rosterVersion: numberOr(record.rosterVersion, undefined),
    admins: isTexts(admins) ? admins : undefined,
    moderators: isTexts(moderators) ? moderators : undefined,
    permissions: isRecord(permissions) ? group.permissions : undefined,
    counts: isRecord(counts) && isRecord(counts.people) ? group.counts : undefined,
  };
}

/** `note` stands where an attachment was. */
export function toMessage(record: unknown, note: string): Message | null {
  if (!isRecord(record)) return null;
  const { id, chatId, direction, createdAt, body } = record as Partial<BackupMessage>;
  if (!isText(id) || !isText(chatId) || !isNumber(createdAt)) return null;
  if (direction !== "in" && direction !== "out") return null;
  const isTagged = isText(body) && hasMediaTag({ body }); // it could name any file, or address
  const hadAttachment = record.attachment === true || isTagged;
  const text = isTagged ? "" : textOr(body, "");
  const expiresAt = numberOr(record.expiresAt, null);
  if (expiresAt && expiresAt <= Date.now()) return null;
  return {
    id,
    chatId,
    direction,
    body: hadAttachment ? [text, note].filter(Boolean).join("\n") : text,
    createdAt,
    type: hadAttachment ? "text" : textOr(record.type, "text"),
    senderId: textOr(record.senderId, null),
    replyToId: textOr(record.replyToId, null),
    reactions: reactionsOr(record.reactions),
    starred: record.starred === true,
    pinned: record.pinned === true,
    deleted: record.deleted === true,
    expiresAt,
    deliveryStatus: DELIVERY_STATUSES.find((one) => one === record.deliveryStatus) ?? "sent",
  };
}
