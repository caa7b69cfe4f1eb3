import { nameAfter } from "@/store/groups/name";
import { can, type Governed, isMember, resolveRole } from "@/store/groups/roles";
import { countsOf, mergeRoster, type Newer, noteChanges } from "@/store/groups/roster";
import type { Group, GroupCounts } from "@/types/group";
import type { GroupClaim } from "./payload";
import { hasNewerVersion, ownersCountsSig } from "./signedList";

/**
 * What a signed list changes in the group on this phone: its name, picture and members. Every phone decides that
 * by itself, and all have to end with the same group. Nothing is read or stored here.
 */

export interface ListToJudge {
  /** This phone's user. */
  ownId: string;
  group: Group;
  /** It has changed already, whatever the list says: see `withoutRevoked`. */
  isRevised: boolean;
  claim: GroupClaim;
  /** Whose signature on the list was found to be good. */
  signerId: string;
  /** Which picture holds. Null where the list doesn't bring its own. */
  picture: Newer | null;
  /** See `formerRolesOf`. */
  formerRoles: Governed | null;
  /** False for somebody without a role who was answered too often. */
  mayAnswer: boolean;
}

export interface JudgedList {
  group: Group;
  takesPicture: boolean;
  /** Nobody has signed the group as it is now. This phone's user may, and tells the others. */
  mustTell: boolean;
  /** It answers somebody without a role. */
  isCorrection: boolean;
}

/** Whoever leaves keeps a role for a return, and has none until then. */
export const hasRole = (group: Group, orvelId: string): boolean =>
  isMember(group, orvelId) && resolveRole(group, orvelId) !== "member";

/** Null when the list changes nothing. */
export function judgeList(list: ListToJudge): JudgedList | null {
  const { ownId, group, claim, signerId, picture, formerRoles } = list;

  // Without counts nothing says which of two lists is the newer one.
  if (claim.isUncounted || (claim.members && !claim.counts)) return null;
  // Who may change nothing is only of interest to the owner, if others may have believed them.
  const mayChange = isMember(group, signerId) && can(group, signerId, "editInfo");
  if (!mayChange && !formerRoles) return null;

  // What is newer holds, person by person, if the signer may change it: see `verdictOn`. So do name and picture.
  const told = {
    name: nameAfter(group.name, claim.groupName),
    members: claim.members ?? group.members,
    counts: { people: countsOf(group).people, ...claim.counts, ...claim.infoCounts },
    picture,
  };
  const merged = mergeRoster(group, told, signerId, formerRoles);
  const { name, members, takesPicture } = merged;
  const counts = notedCounts(list, merged);
  const changed = { ...group, name, members, counts };
  const untold = { takesPicture, mustTell: false, isCorrection: false };

  // Now the group is as it was, as the list says, or something of both.
  const isAsSigned = !merged.hasRefused && !merged.lacksSomething;
  const isNewerVersion = signerId === group.adminId && hasNewerVersion(group, claim);
  const isAsBefore = !merged.hasNews && !merged.hasUndone && !list.isRevised && !isNewerVersion;
  const countsSig = ownersCountsSig(claim);
  const lacksSignature = !group.adminSig || (!group.countsSig && countsSig !== undefined);

  // As it was: the list can still bring a signature that is missing here.
  if (isAsBefore && !(isAsSigned && lacksSignature)) {
    const isNoted = takesPicture || counts !== merged.counts;
    return isNoted ? { group: changed, ...untold } : null;
  }
  // As the list says: with its signature, which shows that to others as well.
  if (isAsSigned) {
    const { adminSig, rosterVersion } = claim;
    const signature = { adminSig: adminSig ?? undefined, adminSigBy: claim.signerId ?? undefined };
    return { group: { ...changed, ...signature, countsSig, rosterVersion }, ...untold };
  }
  // Something of both, which nobody has signed: whoever may does so, and tells the others.
  const unsigned = {
    ...changed,
    rosterVersion: Math.max(group.rosterVersion ?? 1, claim.rosterVersion) + 1,
    adminSig: undefined,
    adminSigBy: undefined,
    countsSig: undefined,
  };
  const maySign = members.includes(ownId) && resolveRole(changed, ownId) !== "member";
  const mustTell = maySign && list.mayAnswer;
  const isCorrection = mustTell && !hasRole(group, signerId);
  return { group: unsigned, takesPicture, mustTell, isCorrection };
}

/** With whose word each change is: it can end with that one's role. What the owner takes is the owner's word. */
function notedCounts(
  { ownId, group, claim, signerId, picture }: ListToJudge,
  merged: ReturnType<typeof mergeRoster>,
): GroupCounts {
  if (group.adminId === ownId) return merged.counts;
  return noteChanges(group, merged, signerId, {
    people: claim.counts?.people ?? {},
    name: claim.groupName === merged.name ? claim.infoCounts.name : undefined,
    picture: picture === "same" ? claim.infoCounts.picture : undefined,
  });
}
