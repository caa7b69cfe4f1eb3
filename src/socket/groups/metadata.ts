import type { Identity } from "@/crypto/identity";
import { removeGroupPicture, saveGroup } from "@/db/local";
import { isForeign } from "@/net/homeRelay";
import { dismissNotificationsForChat } from "@/runtime/services";
import { findPeer } from "@/store/contacts";
import { showGroup } from "@/store/groups";
import { diffRoster, resolveRole } from "@/store/groups/roles";
import { countOf, countsOf, infoCounts, noteChanges } from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import type { Group } from "@/types/group";
import { sendSoon } from "../outbox/flush";
import { judgeClaim, noteCorrection } from "./judgeClaim";
import type { GroupClaim } from "./payload";
import { saveGroupAvatarToFile } from "./pictures";
import { announce } from "./send";
import type { Sender } from "./signers";

/** Changes a group that is on this phone by what a message says, and tells others where they have to hear of it. */

/** A picture that can't be kept counts as never received. */
async function withPicture(
  group: Group,
  stored: Group,
  { avatarImage }: GroupClaim,
): Promise<Group> {
  if (!avatarImage) return { ...group, avatarImage: undefined };
  const kept = await saveGroupAvatarToFile(group.id, avatarImage);
  if (kept) return { ...group, avatarImage: kept };
  const counts = countsOf(group);
  return { ...group, counts: { ...counts, ...infoCounts(counts.name, countsOf(stored).picture) } };
}

/**
 * Who is out now, and may believe to be in. They needn't have been members here: whoever had added them may be
 * heard later.
 */
const newlyOut = (before: Group, after: Group): string[] =>
  Object.keys(countsOf(after).people).filter(
    (id) => countOf(after, id) > countOf(before, id) && !after.members.includes(id),
  );

/** Then an admin may not know how to reach all of them. */
async function isOnSeveralRelays({ members }: Group): Promise<boolean> {
  const contacts = await Promise.all(members.map(findPeer));
  return contacts.some((contact) => contact && isForeign(contact));
}

/** Whoever signs a list stands for all that it says. */
export function withOwnSignature(identity: Identity, group: Group): Group {
  const counts = noteChanges(group, { ...group, counts: countsOf(group) }, identity.orvelId);
  return { ...group, counts, ...signMetadata(identity, group) };
}

/** A moderator's list repeats who was removed, and can't remove anybody. An admin would have lost the role. */
const isSaidOut = ({ members, counts }: GroupClaim, group: Group, orvelId: string): boolean =>
  (counts?.people[orvelId] ?? 0) > countOf(group, orvelId) &&
  members?.includes(orvelId) === false &&
  !["owner", "admin"].includes(resolveRole(group, orvelId));

/** Gives the group as it is after the message. The caller holds the group's lock. */
export async function applyClaim(
  identity: Identity,
  stored: Group,
  claim: GroupClaim,
  messenger: Sender,
  isLate?: boolean,
): Promise<Group> {
  const { orvelId } = identity;
  const { govVersion = 0 } = stored;
  const judged = await judgeClaim(identity, stored, claim, messenger, isLate);
  if (!judged) return stored;
  let { group } = judged;
  const { roster } = judged;
  if (roster?.isCorrection) noteCorrection(group);
  if (roster) {
    group = { ...roster.group, avatarColor: claim.avatarColor ?? stored.avatarColor };
    if (roster.takesPicture) group = await withPicture(group, stored, claim);
    const isOut = !group.members.includes(orvelId);
    group = { ...group, removed: isOut || undefined, pending: isOut ? undefined : group.pending };
  }

  const passesOn = group.adminId === orvelId && group.counts !== stored.counts;
  // Others may have judged it by other roles, or by what the owner has said since its backup.
  const isOfOtherTimes =
    claim.signerId === orvelId || (claim.governance?.govVersion ?? 0) < govVersion;
  const mustTell =
    roster?.mustTell || (passesOn && (isOfOtherTimes || (await isOnSeveralRelays(group))));
  const signed = mustTell ? withOwnSignature(identity, group) : group;
  const { added, removed } = diffRoster(stored.members, group.members);
  // Whom the user has removed on another phone has heard of it then.
  const out = passesOn && claim.signerId !== orvelId ? newlyOut(stored, group) : removed;
  // Whoever has changed the picture has told nobody whose addition they had yet to hear of.
  const withoutPicture =
    roster?.takesPicture && claim.members ? diffRoster(claim.members, group.members).added : [];
  // An admin may not know the newest roles when adding somebody, nor how to reach whom they remove.
  const onlyTo = passesOn ? [...added, ...out, ...withoutPicture] : [];
  const readers = mustTell ? { alsoTo: out } : { onlyTo };
  // Whoever has removed them tells it soon. Until then they get nothing that this message has brought.
  const doubted = signed.members.filter((id) => isSaidOut(claim, signed, id));
  const jobs =
    mustTell || onlyTo.length > 0
      ? await announce(identity, signed, { kind: "metadata", ...readers, doubted })
      : null;
  await saveGroup(signed, jobs);
  showGroup(signed);
  if (signed.removed && !stored.removed) void dismissNotificationsForChat(signed.id);
  if (jobs) sendSoon(identity);
  if (signed.avatarImage !== stored.avatarImage) await removeGroupPicture(stored.avatarImage);
  return signed;
}
