export type GroupPermission = "admins" | "everyone";

/**
 * By what they allow, in the order in which the owner signs them. With one more, phones with an older app
 * take no change of roles from a newer one, and the other way round: it has to travel beside these until
 * all know it.
 */
export const GROUP_RIGHTS = {
  invite: "whoCanInvite",
  send: "whoCanSend",
  call: "whoCanCall",
  editInfo: "whoCanEditInfo",
} as const;
export type GroupAction = keyof typeof GROUP_RIGHTS;
export type GroupRight = (typeof GROUP_RIGHTS)[GroupAction];
export type GroupPermissions = Record<GroupRight, GroupPermission>;

/**
 * How often somebody has come and gone: odd while in the group. Of two lists the higher count of a
 * person holds, whichever arrives last.
 */
export interface GroupCounts {
  people: Record<string, number>;
  /** The highest of name and picture. Older versions have only this one, for both. */
  info: number;
  name?: number;
  picture?: number;
  /** How many have been brought who were unknown here and out already, by who brought them. */
  keptOut?: Record<string, number>;
  /** Whose word a count is that the owner's list doesn't say yet: of a person, "name" or "picture". */
  changedBy?: Record<string, string>;
}

/** As the owner has signed it, members and counts. */
export interface OwnersList {
  name: string;
  members: string[];
  counts: GroupCounts;
  rosterVersion: number;
  adminSig: string;
  countsSig: string;
}

export interface Group {
  /** "group_" and 9 base-36 characters. */
  id: string;
  name: string;
  /** Orvel IDs, the creator first. */
  members: string[];
  createdAt: number;
  avatarColor?: string;
  avatarImage?: string;
  adminOnlyInvite?: boolean;
  moderateNewMembers?: boolean;
  adminId?: string;
  adminSig?: string;
  /** The delegate that signed, when it wasn't the owner. */
  adminSigBy?: string;
  admins?: string[];
  moderators?: string[];
  rosterVersion?: number;
  counts?: GroupCounts;
  /** The owner's, over the counts as they are. */
  countsSig?: string;
  /** The owner's signing key, once something that it signed came from the owner itself. */
  ownerKeyB64?: string;
  permissions?: GroupPermissions;
  govSig?: string;
  govVersion?: number;
  pending?: boolean;
  removed?: boolean;
}
