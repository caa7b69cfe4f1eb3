import { files } from "@/platform/files";
import type { SqlRow } from "@/platform/sqlite/types";
import type { Group, GroupPermissions } from "@/types/group";
import { toAbsoluteMediaUri, toRelativeMediaPath } from "@/utils/mediaPaths";
import { withDb } from "./core";
import { flag, replaceRow } from "./rows";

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
});

export const saveGroup = (group: Group): Promise<void> =>
  withDb((db) => replaceRow(db, "groups", toRow(group)));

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

export async function deleteGroup(id: string): Promise<void> {
  await withDb((db) => db.run("DELETE FROM groups WHERE id = ?", [id]));
  if (/[/\\%?#]/.test(id)) return; // an id from outside must not lead to another folder
  const avatar = `${files.documentDirectory}avatars/group_${id}_avatar.`;
  await Promise.allSettled(AVATAR_EXTENSIONS.map((extension) => files.remove(avatar + extension)));
}
