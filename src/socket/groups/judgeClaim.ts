import type { Identity } from "@/crypto/identity";
import { loadOwnersList, perProfile } from "@/db/local";
import { nameAfter } from "@/store/groups/name";
import { isMember } from "@/store/groups/roles";
import { countOf, type Newer, replacedBy, withoutRevoked } from "@/store/groups/roster";
import type { Group } from "@/types/group";
import { formerRolesOf, withGovernance } from "./governance";
import { hasRole, type JudgedList, judgeList } from "./judgeList";
import { GROUP_META_BODY, type GroupClaim } from "./payload";
import { comparePictures } from "./pictures";
import { isRemovalNotice } from "./removalNotice";
import { isOlder, isOwnersNewerList, isSigned, ownerKeyOf } from "./signedList";
import type { Sender } from "./signers";

/** What a message would change in a group that is on this phone. */

/** How often a phone answers the lists of people without a role with its own, until the app ends. */
const MAX_CORRECTIONS = 20;
const corrections = perProfile(() => new Map<string, number>());

/** Only somebody who has been in the group can have misled others. */
const mayCorrect = (group: Group, orvelId: string): boolean =>
  countOf(group, orvelId) > 0 && (corrections().get(group.id) ?? 0) < MAX_CORRECTIONS;

export function noteCorrection({ id }: Group): void {
  corrections().set(id, (corrections().get(id) ?? 0) + 1);
}

/**
 * What an owner decides with an app that counts nothing. Of two such lists nothing says which is the newer one:
 * so what comes late changes nothing, nor does any once the owner has signed counts.
 */
async function withUncountedList(
  group: Group,
  claim: GroupClaim,
  picture: Newer | null,
): Promise<JudgedList | null> {
  const { members, body, isUncounted, rosterVersion } = claim;
  if (!isUncounted || !members || body !== GROUP_META_BODY) return null;
  if (await loadOwnersList(group.id)) return null;
  const signature = { adminSig: claim.adminSig ?? undefined, adminSigBy: group.adminId };
  const replaced = replacedBy(group, nameAfter(group.name, claim.groupName), members);
  return {
    group: { ...replaced, ...signature, countsSig: undefined, rosterVersion },
    takesPicture: claim.avatarImage !== null && picture !== "same",
    mustTell: false,
    isCorrection: false,
  };
}

interface Judged {
  /** With what the message says of roles and permissions. */
  group: Group;
  roster: JudgedList | null;
}

/**
 * The user, if they are out: such a notice lacks everybody else, and takes nobody else back, whoever
 * brings it. Unset for a whole list.
 */
const toldOnlyOf = (claim: GroupClaim, { orvelId }: Identity): readonly string[] | undefined => {
  if (!isRemovalNotice(claim)) return undefined;
  return claim.counts && orvelId in claim.counts.people ? [orvelId] : [];
};

/** What the message changes, as far as it may; null for nothing. Nothing is stored. */
export async function judgeClaim(
  identity: Identity,
  stored: Group,
  claim: GroupClaim,
  messenger: Sender,
  /** A later message of the sender's was read before. */
  isLate = false,
): Promise<Judged | null> {
  const { id, adminId = "" } = stored;
  const ownerKeyB64 = await ownerKeyOf(identity, stored);
  const isBrought = messenger.orvelId !== adminId && isOwnersNewerList(stored, claim, ownerKeyB64);
  const sender = isBrought ? { orvelId: adminId, signingKeyB64: ownerKeyB64 } : messenger;
  const group = isMember(stored, sender.orvelId)
    ? withGovernance(stored, claim, messenger, ownerKeyB64)
    : stored;
  const withRoles = group === stored ? null : { group, roster: null };
  if (!isSigned(group, claim, sender)) return withRoles;

  // The owner hasn't signed the picture: anybody could have brought another one.
  const pictureFor = (known: Group) =>
    isBrought ? null : comparePictures(known, claim, sender.orvelId);
  let before = group;
  let picture = await pictureFor(group);
  if (sender.orvelId === adminId && !isLate) {
    const roster = await withUncountedList(group, claim, picture);
    if (roster) return { group, roster };
  }
  if (sender.orvelId === adminId && claim.counts && group.counts?.changedBy) {
    const kept = await loadOwnersList(id);
    const isOld = kept !== null && isOlder(claim, kept, group); // its owner has restored a backup
    const list = { name: claim.groupName, counts: claim.counts };
    if (!isOld) before = withoutRevoked(group, list, picture, toldOnlyOf(claim, identity));
    if (before !== group) picture = await pictureFor(before);
  }

  const { orvelId: signerId } = sender;
  const isInside = isMember(before, signerId);
  const mayAnswer = hasRole(before, signerId) || mayCorrect(before, signerId);
  const roster = judgeList({
    ownId: identity.orvelId,
    group: before,
    isRevised: before !== group,
    claim,
    signerId,
    picture,
    formerRoles: mayAnswer ? formerRolesOf(identity, before, claim, isInside) : null,
    mayAnswer,
  });
  return roster ? { group, roster } : withRoles;
}

/** For the parameters of `applyClaim`. */
export const changesNothing = async (...message: Parameters<typeof judgeClaim>): Promise<boolean> =>
  (await judgeClaim(...message)) === null;
