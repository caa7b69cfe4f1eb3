export type GroupPermission = "admins" | "everyone";

export interface GroupPermissions {
  whoCanInvite: GroupPermission;
  whoCanSend: GroupPermission;
  whoCanCall: GroupPermission;
  whoCanEditInfo: GroupPermission;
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
  permissions?: GroupPermissions;
  govSig?: string;
  govVersion?: number;
  pending?: boolean;
  removed?: boolean;
}
