/*
 * Turns live contacts, groups and messages into plain records for the backup's JSON, and picks the
 * preferences that a restore may set. buildPayload runs everything it has read through these
 * converters. They name their fields one by one, so a field added to the live type is not saved
 * until it is listed here too. Media never travels: a message keeps its caption and a flag, from
 * which toMessage later writes a note.
 */
import type { RestoredGroup } from "@/db/local";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import type { KeptMessage, Message } from "@/types/message";
import { PREFERENCE_KEYS, PREFERENCE_ROWS } from "../preferenceRows";
import type { Preferences } from "../preferences";
import { withoutMedia } from "./mediaMarkers";

/** Contacts, groups, messages and settings as they stand in a backup. */

export const RESTORABLE_PREFERENCE_KEYS = PREFERENCE_KEYS.filter(
  (key) => PREFERENCE_ROWS[key].byRestore !== "kept",
);

/** Those that are present, whatever their values. */
export const restorablePreferences = (
  preferences: object | null | undefined,
): Partial<Preferences> =>
  Object.fromEntries(
    RESTORABLE_PREFERENCE_KEYS.filter((key) => preferences && key in preferences).map((key) => [
      key,
      (preferences as Preferences)[key],
    ]),
  );

export type BackupContact = Omit<Contact, "lastSeenAt" | "online">;

/**
 * Undefined would vanish in JSON, so several optional fields are written as null, which stays in
 * the file.
 */
export const toBackupContact = (contact: Contact): BackupContact => ({
  orvelId: contact.orvelId,
  publicKeyB64: contact.publicKeyB64,
  signingPublicKeyB64: contact.signingPublicKeyB64,
  name: contact.name,
  verified: contact.verified,
  addedAt: contact.addedAt,
  color: contact.color,
  avatarImage: contact.avatarImage ?? null,
  status: contact.status,
  muted: contact.muted,
  mutedUntil: contact.mutedUntil ?? null,
  zeroTrust: contact.zeroTrust,
  blocked: contact.blocked,
  archived: contact.archived,
  profileName: contact.profileName,
  nickname: contact.nickname ?? null,
  relayOnion: contact.relayOnion ?? null,
  caps: contact.caps ?? null,
  pinned: contact.pinned,
  hidden: contact.hidden,
  pending: contact.pending,
  profile: contact.profile,
});

/**
 * membersSince is not set by toBackupGroup; buildPayload adds it from the database afterwards.
 */
export interface BackupGroup
  extends Omit<RestoredGroup, "adminSigBy" | "removed" | "ownerKeyB64" | "countsSig"> {}

export const toBackupGroup = (group: Group): BackupGroup => ({
  id: group.id,
  name: group.name,
  members: [...group.members],
  createdAt: group.createdAt,
  avatarColor: group.avatarColor,
  avatarImage: group.avatarImage,
  adminOnlyInvite: group.adminOnlyInvite,
  moderateNewMembers: group.moderateNewMembers,
  adminId: group.adminId,
  adminSig: group.adminSig,
  moderators: group.moderators,
  admins: group.admins,
  rosterVersion: group.rosterVersion,
  permissions: group.permissions,
  govSig: group.govSig,
  govVersion: group.govVersion,
  pending: group.pending,
  counts: group.counts,
});

/**
 * An absent sentAt means that it equals createdAt.
 */
export interface BackupMessage
  extends Pick<
    KeptMessage,
    "id" | "chatId" | "direction" | "body" | "createdAt" | "sentAt" | "writtenAt" | "reactions"
  > {
  type: string;
  senderId: string | null;
  replyToId: string | null;
  starred: boolean;
  pinned: boolean;
  deleted: boolean;
  expiresAt: number | null;
  /** Of one that hasn't left yet. */
  lifetimeMs?: number;
  deliveryStatus: Message["deliveryStatus"] | null;
  /**
   * Either true or absent, never false.
   */
  attachment?: true;
}

/** A last line in the app's words, where an earlier restore had no files. The next one writes it anew. */
const NOTE = /(^|\n)\[[^\n]*\]$/;

/** Undefined for one that has expired. */
export function toBackupMessage(message: KeptMessage): BackupMessage | undefined {
  const {
    expiresAt = null,
    lifetimeMs,
    deleted,
    reactions,
    createdAt,
    sentAt,
    writtenAt,
  } = message;
  // Null and 0 both mean no expiry. A message whose time is exactly now is already gone, and
  // buildPayload skips it.
  if (expiresAt && expiresAt <= Date.now()) return undefined;
  // An empty list marks a message restored without its files; with no list at all this is false.
  // Only then may the last line be cut, or a typed ending such as "\n[see you]" would be lost.
  const lacksFiles = message.attachments?.length === 0;
  const { text, hadMedia } = withoutMedia(
    lacksFiles ? message.body.replace(NOTE, "") : message.body,
  );
  // An empty list is truthy, so a message restored without files keeps its flag in the next
  // backup, and its note can be written again.
  const hasMedia = hadMedia || Boolean(message.mediaUri) || Boolean(message.attachments);
  // A deleted message keeps its record, but with an empty body and no attachment flag. lifetimeMs
  // is written only while no expiresAt is set, so a record never carries both.
  return {
    id: message.id,
    chatId: message.chatId,
    direction: message.direction,
    body: deleted ? "" : text,
    createdAt,
    ...(sentAt !== undefined && sentAt !== createdAt && { sentAt }),
    ...(writtenAt !== undefined && { writtenAt }),
    type: message.type ?? "text",
    senderId: message.senderId ?? null,
    replyToId: message.replyToId ?? null,
    ...(reactions && Object.keys(reactions).length > 0 && { reactions }),
    starred: message.starred === true,
    pinned: message.pinned === true,
    deleted: deleted === true,
    expiresAt,
    ...(!expiresAt && lifetimeMs && { lifetimeMs }),
    deliveryStatus: message.deliveryStatus ?? null,
    ...(hasMedia && !deleted && { attachment: true }),
  };
}
