import type { SqliteConnection, SqlRow } from "@/platform/sqlite/types";
import type { Contact } from "@/types/contact";
import { isText, parseList } from "@/utils/json";
import { inTransaction } from "./connection/transaction";
import { deleteExpiredMessages, withDb } from "./core";
import { hideMessages } from "./messages/clearedChats";
import { notePastTexts } from "./messages/pastTexts";
import { noteUnblocked } from "./messages/textGaps";
import { dropJobsOfChat } from "./outbox";
import { forgetRemoved, keepKeysOfRemoved } from "./removedContacts";
import { flag, replaceRow } from "./rows";

type ContactRow = {
  orvel_id: string;
  public_key_b64: string;
  signing_public_key_b64: string | null;
  name: string;
  nickname: string | null;
  verified: number;
  added_at: number;
  color: string | null;
  avatar_image: string | null;
  muted: number;
  muted_until: number | null;
  zero_trust: number;
  status: string | null;
  blocked: number;
  archived: number;
  profile: string;
  pinned: number;
  last_seen_at: number | null;
  online: number;
  hidden: number;
  pending: number;
  relay_onion: string | null;
  caps: string | null;
  proven_signing_key: string | null;
};

/** The user's own name for the contact, else the contact's, else the Orvel ID. */
export const effectiveContactName = (
  orvelId: string,
  profileName: string | null | undefined,
  nickname: string | null | undefined,
): string => nickname?.trim() || profileName?.trim() || orvelId;

type Reach = Pick<Contact, "blocked" | "pending" | "relayOnion" | "caps">;
type ReachRow = Pick<ContactRow, "blocked" | "pending" | "relay_onion" | "caps">;

const toReach = (row: ReachRow): Reach => ({
  blocked: row.blocked === 1,
  pending: row.pending === 1,
  relayOnion: row.relay_onion,
  caps: parseList(row.caps, isText),
});

const toContact = (row: ContactRow): Contact => ({
  ...toReach(row),
  orvelId: row.orvel_id,
  publicKeyB64: row.public_key_b64,
  signingPublicKeyB64: row.signing_public_key_b64 || undefined,
  name: effectiveContactName(row.orvel_id, row.name, row.nickname),
  profileName: row.name,
  nickname: row.nickname,
  verified: row.verified === 1,
  addedAt: row.added_at,
  color: row.color || undefined,
  avatarImage: row.avatar_image || null,
  muted: row.muted === 1,
  mutedUntil: row.muted_until,
  zeroTrust: row.zero_trust === 1,
  status: row.status ?? undefined,
  archived: row.archived === 1,
  profile: row.profile === "work" ? "work" : "personal",
  pinned: row.pinned === 1,
  lastSeenAt: row.last_seen_at ?? undefined,
  online: row.online === 1,
  hidden: row.hidden === 1,
  provenSigningKeyB64: row.proven_signing_key ?? undefined,
});

const toRow = (contact: Contact): SqlRow => ({
  orvel_id: contact.orvelId,
  public_key_b64: contact.publicKeyB64,
  signing_public_key_b64: contact.signingPublicKeyB64 ?? "",
  name: contact.profileName ?? contact.name,
  nickname: contact.nickname?.trim() || null,
  verified: flag(contact.verified),
  added_at: contact.addedAt,
  color: contact.color || null,
  avatar_image: contact.avatarImage || null,
  muted: flag(contact.muted),
  muted_until: contact.mutedUntil ?? null,
  zero_trust: flag(contact.zeroTrust),
  status: contact.status ?? null,
  blocked: flag(contact.blocked),
  archived: flag(contact.archived),
  profile: contact.profile ?? "personal",
  pinned: flag(contact.pinned),
  last_seen_at: contact.lastSeenAt ?? null,
  online: flag(contact.online),
  hidden: flag(contact.hidden),
  pending: flag(contact.pending),
  relay_onion: contact.relayOnion ?? null,
  caps: contact.caps?.length ? JSON.stringify(contact.caps) : null,
  proven_signing_key: contact.provenSigningKeyB64 ?? null,
});

/** Writes the whole row: a field that the record lacks goes back to its default. */
export const saveContact = (contact: Contact): Promise<void> =>
  withDb(async (db) => {
    if (!contact.blocked) await noteUnblocked(db, contact.orvelId);
    await replaceRow(db, "contacts", toRow(contact));
    await forgetRemoved(db, contact.orvelId);
  });

/**
 * Of a backup: who is a contact already stays as they are, and only a request becomes what the backup
 * knows, but for its relay: whoever has written since has told where they live by now. Gives the Orvel IDs of
 * those that were written.
 */
export async function addMissingContacts(
  db: SqliteConnection,
  contacts: readonly Contact[],
): Promise<string[]> {
  const written: string[] = [];
  for (const contact of contacts) {
    const { orvelId } = contact;
    const known = await db.first<
      Pick<ContactRow, "pending" | "blocked" | "hidden" | "relay_onion">
    >("SELECT pending, blocked, hidden, relay_onion FROM contacts WHERE orvel_id = ?", [orvelId]);
    if (known && (!known.pending || known.blocked || contact.pending)) continue;
    const hasWritten = known !== null && !known.hidden;
    const row = { ...toRow(contact), ...(hasWritten && { relay_onion: known.relay_onion }) };
    await replaceRow(db, "contacts", row);
    await forgetRemoved(db, orvelId);
    written.push(orvelId);
  }
  return written;
}

/** The latest added first. */
export const loadContacts = (profile?: "personal" | "work"): Promise<Contact[]> =>
  withDb(async (db) => {
    const rows = await db.all<ContactRow>(
      "SELECT * FROM contacts WHERE ?1 IS NULL OR profile = ?1 ORDER BY added_at DESC",
      [profile ?? null],
    );
    return rows.map(toContact);
  });

/** How all of them are reached. Their pictures, which are nearly all of what is stored, stay there. */
export const loadReach = (): Promise<Reach[]> =>
  withDb(async (db) => {
    const rows = await db.all<ReachRow>("SELECT blocked, pending, relay_onion, caps FROM contacts");
    return rows.map(toReach);
  });

export const getContact = (orvelId: string): Promise<Contact | null> =>
  withDb(async (db) => {
    const row = await db.first<ContactRow>("SELECT * FROM contacts WHERE orvel_id = ?", [orvelId]);
    return row && toContact(row);
  });

export const pinContact = (orvelId: string, pinned: boolean): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE contacts SET pinned = ? WHERE orvel_id = ?", [flag(pinned), orvelId]);
  });

/** What it takes to understand them if they write again stays, out of sight. */
export const deleteContact = (orvelId: string): Promise<void> =>
  withDb((db) =>
    inTransaction(db, async () => {
      await keepKeysOfRemoved(db, orvelId);
      await db.run("DELETE FROM contacts WHERE orvel_id = ?", [orvelId]);
    }),
  );

export const deleteContactRatchetSession = (orvelId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM ratchet_sessions WHERE orvel_id = ?", [orvelId]);
  });

/**
 * All messages of a chat, a group's as well, with their media files, and its calls. The first step takes them
 * out of sight; what fails after it is made up for with the expired messages.
 */
export async function deleteContactMessages(chatId: string): Promise<void> {
  await withDb((db) =>
    inTransaction(db, async () => {
      await dropJobsOfChat(db, chatId);
      await db.run("DELETE FROM text_gaps WHERE chat_id = ?", [chatId]);
      await db.run("DELETE FROM call_history WHERE contact_id = ?", [chatId]);
      await notePastTexts(db, chatId);
      await hideMessages(db, chatId);
    }),
  );
  await deleteExpiredMessages().catch(() => {});
}
