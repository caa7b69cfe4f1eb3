import { files } from "@/platform/files";
import type { SqliteConnection, SqlRow } from "@/platform/sqlite/types";
import type { Group, GroupCounts, GroupPermissions, OwnersList } from "@/types/group";
import { toAbsoluteMediaUri, toRelativeMediaPath } from "@/utils/mediaPaths";
import { inTransaction } from "./connection/transaction";
import { withDb } from "./core";
import { dropTextsTo, type JobBatch, writeOutboxBatch } from "./outbox";
import { flag, insertNewRow, replaceRow } from "./rows";

const AVATAR_EXTENSIONS = ["jpg", "jpeg", "png", "webp"];

type GroupRow = {
  id: string;
  name: string;
  members: string;
  created_at: number;
  avatar_color: string | null;
  avatar_image: string | null;
  admin_only_invite: number;
  moderate_new_members: number;
  admin_id: string | null;
  admin_sig: string | null;
  moderators: string | null;
  roster_version: number | null;
  permissions: string | null;
  gov_sig: string | null;
  gov_version: number | null;
  pending: number | null;
  admins: string | null;
  admin_sig_by: string | null;
  removed: number | null;
  counts: string | null;
  owner_key: string | null;
  counts_sig: string | null;
};

function parseIds(json: string): string[] {
  const value: unknown = JSON.parse(json);
  if (!Array.isArray(value)) throw new Error("group column holds no list");
  return value;
}

/** Fails when a column doesn't parse. */
const toGroup = (row: GroupRow): Group => ({
  id: row.id,
  name: row.name,
  members: parseIds(row.members),
  createdAt: row.created_at,
  avatarColor: row.avatar_color || undefined,
  avatarImage: toAbsoluteMediaUri(row.avatar_image) || undefined,
  adminOnlyInvite: row.admin_only_invite === 1,
  moderateNewMembers: row.moderate_new_members === 1,
  adminId: row.admin_id ?? undefined,
  adminSig: row.admin_sig ?? undefined,
  adminSigBy: row.admin_sig_by ?? undefined,
  admins: row.admins ? parseIds(row.admins) : undefined,
  moderators: row.moderators ? parseIds(row.moderators) : undefined,
  rosterVersion: row.roster_version ?? undefined,
  permissions: row.permissions ? (JSON.parse(row.permissions) as GroupPermissions) : undefined,
  govSig: row.gov_sig ?? undefined,
  govVersion: row.gov_version ?? undefined,
  pending: row.pending === 1 || undefined,
  removed: row.removed === 1 || undefined,
  ownerKeyB64: row.owner_key ?? undefined,
  countsSig: row.counts_sig ?? undefined,
  counts: row.counts ? (JSON.parse(row.counts) as GroupCounts) : undefined,
});

const idsOrNull = (ids: string[] | undefined): string | null =>
  ids?.length ? JSON.stringify(ids) : null;

const toRow = (group: Group): SqlRow => ({
  id: group.id,
  name: group.name,
  members: JSON.stringify(group.members),
  created_at: group.createdAt,
  avatar_color: group.avatarColor || null,
  avatar_image: toRelativeMediaPath(group.avatarImage) || null,
  admin_only_invite: flag(group.adminOnlyInvite !== false),
  moderate_new_members: flag(group.moderateNewMembers),
  admin_id: group.adminId ?? null,
  admin_sig: group.adminSig ?? null,
  moderators: idsOrNull(group.moderators),
  roster_version: group.rosterVersion ?? null,
  permissions: group.permissions ? JSON.stringify(group.permissions) : null,
  gov_sig: group.govSig ?? null,
  gov_version: group.govVersion ?? null,
  pending: group.pending ? 1 : null,
  admins: idsOrNull(group.admins),
  admin_sig_by: group.adminSigBy && group.adminSigBy !== group.adminId ? group.adminSigBy : null,
  removed: group.removed ? 1 : null,
  owner_key: group.ownerKeyB64 ?? null,
  counts_sig: group.countsSig ?? null,
  counts: group.counts ? JSON.stringify(group.counts) : null,
});

/**
 * Together with what tells the others of the change: all of it or nothing. `removes`: whom the user removes
 * with it. They don't get what still waits; gives the messages that have ended with that.
 */
export const saveGroup = (
  group: Group,
  jobs?: JobBatch | null,
  removes: readonly string[] = [],
): Promise<string[]> =>
  withDb((db) =>
    inTransaction(db, async () => {
      await replaceRow(db, "groups", toRow(group));
      await noteMembers(db, group);
      const ended = removes.length > 0 ? await dropTextsTo(db, group.id, removes) : [];
      if (jobs) await writeOutboxBatch(db, jobs);
      return ended;
    }),
  );

/** What was written before somebody came is not for them. */
async function noteMembers(db: SqliteConnection, { id, members }: Group): Promise<void> {
  const ids = JSON.stringify(members);
  await db.run(
    "DELETE FROM group_members WHERE group_id = ? AND orvel_id NOT IN (SELECT value FROM json_each(?))",
    [id, ids],
  );
  await db.run(
    // By another clock than this phone's, the newest message may stand under a later time.
    `INSERT OR IGNORE INTO group_members (group_id, orvel_id, known_since)
     SELECT ?1, value,
       max(?2, (SELECT coalesce(max(created_at) + 1, 0) FROM messages WHERE chat_id = ?1))
     FROM json_each(?3)`,
    [id, Date.now(), ids],
  );
}

/** Since when this phone has known somebody as a member, by group. */
export const membershipsOf = (
  orvelId: string,
): Promise<{ groupId: string; knownSince: number }[]> =>
  withDb((db) =>
    db.all<{ groupId: string; knownSince: number }>(
      `SELECT group_id AS groupId, known_since AS knownSince FROM group_members
       WHERE orvel_id = ?`,
      [orvelId],
    ),
  );

/** Since when this phone has known each member as one, epoch ms, by Orvel ID. */
export type MembersSince = Readonly<Record<string, number>>;

/** By group. */
export const loadMembersSince = (): Promise<Map<string, MembersSince>> =>
  withDb(async (db) => {
    const rows = await db.all<{ id: string; members: string }>(
      `SELECT group_id AS id, json_group_object(orvel_id, known_since) AS members
       FROM group_members GROUP BY group_id`,
    );
    return new Map(rows.map(({ id, members }) => [id, JSON.parse(members)]));
  });

export interface RestoredGroup extends Group {
  /** Older backups don't have it. */
  membersSince?: MembersSince;
}

/** Of a backup: a group that is there already stays as it is. */
export async function addMissingGroups(
  db: SqliteConnection,
  groups: readonly RestoredGroup[],
): Promise<void> {
  for (const { membersSince = {}, ...group } of groups) {
    if (!(await insertNewRow(db, "groups", { ...toRow(group), is_unanswered: 1 }))) continue;
    for (const member of group.members) {
      await db.run(
        "INSERT OR IGNORE INTO group_members (group_id, orvel_id, known_since) VALUES (?, ?, ?)",
        [group.id, member, membersSince[member] ?? Date.now()],
      );
    }
  }
}

/** It has come with a backup, and no member has told yet what that doesn't know. */
export const isUnanswered = (groupId: string): Promise<boolean> =>
  withDb(async (db) => {
    const query = "SELECT 1 FROM groups WHERE id = ? AND is_unanswered = 1";
    return (await db.first(query, [groupId])) !== null;
  });

export const noteAnswered = (groupId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE groups SET is_unanswered = NULL WHERE id = ? AND is_unanswered = 1", [
      groupId,
    ]);
  });

/** Newest first. A damaged row is left out, so that it doesn't hide the other groups. */
export const loadGroups = (): Promise<Group[]> =>
  withDb(async (db) => {
    const rows = await db.all<GroupRow>("SELECT * FROM groups ORDER BY created_at DESC");
    return rows.flatMap((row) => {
      try {
        return [toGroup(row)];
      } catch {
        return [];
      }
    });
  });

/** Fails for a damaged row: the group exists, and nobody may make it anew. */
export const getGroup = (id: string): Promise<Group | null> =>
  withDb(async (db) => {
    const row = await db.first<GroupRow>("SELECT * FROM groups WHERE id = ?", [id]);
    return row && toGroup(row);
  });

/** Beside the group, which changes after the owner has signed it. */
export const saveOwnersList = (groupId: string, list: OwnersList): Promise<void> =>
  withDb((db) => replaceRow(db, "owners_lists", { group_id: groupId, list: JSON.stringify(list) }));

export const loadOwnersList = (groupId: string): Promise<OwnersList | null> =>
  withDb(async (db) => {
    const row = await db.first<{ list: string }>(
      "SELECT list FROM owners_lists WHERE group_id = ?",
      [groupId],
    );
    return row && (JSON.parse(row.list) as OwnersList);
  });

/** Of a group that is gone, or has another one by now. */
export async function removeGroupPicture(uri: string | null | undefined): Promise<void> {
  if (uri?.startsWith(`${files.documentDirectory}avatars/group_`)) {
    await files.remove(uri).catch(() => {});
  }
}

/**
 * What the user's count was when leaving a group: only a later return counts. Anybody can make a group
 * under the same ID: it is another one.
 */
export const noteLeftGroup = (
  { id, adminId = "" }: Pick<Group, "id" | "adminId">,
  ownCount: number,
): Promise<void> =>
  withDb((db) =>
    replaceRow(db, "departures", { group_id: id, owner_id: adminId, own_count: ownCount }),
  );

/** Null for a group that the user has not left. */
export const countAtLeaving = (groupId: string, ownerId: string): Promise<number | null> =>
  withDb(async (db) => {
    // "": noted by an older version, which didn't know whose group it was.
    const row = await db.first<{ own_count: number | null }>(
      "SELECT max(own_count) AS own_count FROM departures WHERE group_id = ? AND owner_id IN (?, '')",
      [groupId, ownerId],
    );
    return row?.own_count ?? null;
  });

export async function deleteGroup(id: string): Promise<void> {
  const picture = await withDb(async (db) => {
    await db.run("DELETE FROM owners_lists WHERE group_id = ?", [id]);
    await db.run("DELETE FROM group_members WHERE group_id = ?", [id]);
    const row = await db.first<Pick<GroupRow, "avatar_image">>(
      "DELETE FROM groups WHERE id = ? RETURNING avatar_image",
      [id],
    );
    return row?.avatar_image ?? null;
  });
  await removeGroupPicture(toAbsoluteMediaUri(picture));
  if (/[/\\%?#]/.test(id)) return; // an id from outside must not lead to another folder
  const avatar = `${files.documentDirectory}avatars/group_${id}_avatar.`;
  await Promise.allSettled(AVATAR_EXTENSIONS.map((extension) => files.remove(avatar + extension)));
}
