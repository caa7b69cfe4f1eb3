import {
  GROUP_RIGHTS,
  type Group,
  type GroupAction,
  type GroupPermission,
  type GroupPermissions,
} from "@/types/group";
import { isRecord } from "@/utils/json";

/**
 * Who may do what in a group: asked before the user changes it, and again by everybody who receives
 * the change.
 */

export type GroupRole = "owner" | "admin" | "mod" | "member";
export type PermissionLevel = GroupPermission;
export type Governed = Pick<Group, "adminId" | "admins" | "moderators" | "permissions">;

export interface RosterChange {
  added: readonly string[];
  removed: readonly string[];
  /** The name or the picture. */
  infoChanged: boolean;
}

export const DEFAULT_PERMISSIONS: GroupPermissions = {
  whoCanInvite: "admins",
  whoCanSend: "everyone",
  whoCanCall: "admins",
  whoCanEditInfo: "admins",
};

const isLevel = (value: unknown): value is GroupPermission =>
  value === "admins" || value === "everyone";

/** Null unless each right has a value. */
export function parsePermissions(value: unknown): GroupPermissions | null {
  const rights = Object.values(GROUP_RIGHTS);
  if (!isRecord(value) || !rights.every((right) => isLevel(value[right]))) return null;
  return Object.fromEntries(rights.map((right) => [right, value[right]])) as GroupPermissions;
}

export const isMember = (
  { members, adminId }: Pick<Group, "members" | "adminId">,
  orvelId: string,
): boolean => members.includes(orvelId) || adminId === orvelId;

export function resolveRole(group: Governed, orvelId: string): GroupRole {
  if (group.adminId && group.adminId === orvelId) return "owner";
  if (group.admins?.includes(orvelId)) return "admin";
  return group.moderators?.includes(orvelId) ? "mod" : "member";
}

export const effectivePermissions = ({ permissions }: Governed): GroupPermissions =>
  permissions ?? DEFAULT_PERMISSIONS;

export const can = (group: Governed, orvelId: string, action: GroupAction): boolean =>
  resolveRole(group, orvelId) !== "member" ||
  effectivePermissions(group)[GROUP_RIGHTS[action]] === "everyone";

/** Whether others take such a change from that signer. */
export function canSignMetadata(
  group: Governed,
  signerId: string,
  { added = [], removed = [], infoChanged = false }: Partial<RosterChange>,
): boolean {
  const role = resolveRole(group, signerId);
  if (role === "owner") return true;
  if (role === "member" && added.length + removed.length > 0) return false;
  if (role === "member") return infoChanged && can(group, signerId, "editInfo");
  if (added.length > 0 && !can(group, signerId, "invite")) return false;
  const isProtected = (id: string) => ["owner", "admin"].includes(resolveRole(group, id));
  if (removed.length > 0 && (role !== "admin" || removed.some(isProtected))) return false;
  return !infoChanged || can(group, signerId, "editInfo");
}

interface SignedChange {
  change: Partial<RosterChange>;
  group: Governed & Pick<Group, "members">;
  signerId: string;
  /**
   * Those by which the signer may have made the change, and others may have taken it. Only the owner's phone has
   * them: null on all others.
   */
  formerRoles: Governed | null;
  /** Somebody more would be too many. */
  isFull?: boolean;
}

/** What a phone does with a change that it hears of: the owner's undoes for all what only some would take. */
export function verdictOn(signed: SignedChange): "take" | "undo" | "ignore" {
  const { change, group, signerId, formerRoles, isFull } = signed;
  // Whoever has left keeps the role for a return, but changes nothing from outside.
  const isInside = isMember(group, signerId);
  if (isInside && !isFull && canSignMetadata(group, signerId, change)) return "take";
  return formerRoles && canSignMetadata(formerRoles, signerId, change) ? "undo" : "ignore";
}

export function diffRoster(
  before: readonly string[],
  after: readonly string[],
): { added: string[]; removed: string[] } {
  const [old, current] = [new Set(before), new Set(after)];
  return {
    added: after.filter((id) => !old.has(id)),
    removed: before.filter((id) => !current.has(id)),
  };
}
