/*
 * Works out which actions a group's screens may offer the user. The hook takes the user's ID from
 * the identity store and hands it with the group to a plain function, so the rights are worked out
 * anew on each render.
 */
import { can, canSignMetadata, type RosterChange, resolveRole } from "@/store/groups/roles";
import { useIdentity } from "@/store/identity";
import type { Group } from "@/types/group";

export interface GroupRights {
  ownId: string | null;
  isOwner: boolean;
  mayEditInfo: boolean;
  mayAdd: boolean;
  mayShareLink: boolean;
  mayPost: boolean;
  maySend: boolean;
  mayRemove: (orvelId: string) => boolean;
}

/** What the user is offered: only what others will take from them. */
function groupRights(group: Group, ownId: string | null): GroupRights {
  // Without an identity, or with a group that is removed or pending, every right below is false;
  // mayRemove gets there through maySign.
  const isIn = ownId !== null && !group.removed && !group.pending;
  const maySign = (change: Partial<RosterChange>) => isIn && canSignMetadata(group, ownId, change);
  return {
    ownId,
    isOwner: isIn && group.adminId === ownId,
    mayEditInfo: maySign({ infoChanged: true }),
    mayAdd: maySign({ added: [""] }),
    mayShareLink: isIn && can(group, ownId, "invite"),
    mayPost: isIn && resolveRole(group, ownId) !== "member",
    maySend: isIn && can(group, ownId, "send"),
    // Nobody can remove themselves here, whatever their role.
    mayRemove: (orvelId) => orvelId !== ownId && maySign({ removed: [orvelId] }),
  };
}

export function useGroupRights(group: Group): GroupRights {
  const ownId = useIdentity((s) => s.identity?.orvelId ?? null);
  return groupRights(group, ownId);
}
