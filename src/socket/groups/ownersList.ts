import { verifyGroupCounts } from "@/crypto/groupSignatures";
import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import {
  enqueueOutboxBatch,
  enqueueOutboxJob,
  loadGroups,
  loadOwnersList,
  perProfile,
  saveOwnersList,
} from "@/db/local";
import { findPeer } from "@/store/contacts";
import { isNameTooLong } from "@/store/groups/name";
import { resolveRole } from "@/store/groups/roles";
import type { Group, OwnersList } from "@/types/group";
import { isFoundingList, type Sender } from "./metadata";
import { ownersCountsSig } from "./ownList";
import { GROUP_META_BODY, type GroupClaim, groupPayload } from "./payload";
import { announce, sendAnnouncementsSoon } from "./send";

/**
 * The list that the owner has signed last, kept apart from the group as it has become since. An owner
 * who goes on with an older backup gets it back from the members: see `isOwnNewerList`.
 */

const MIN_INTERVAL_MS = 10 * 60_000;
/** Of plain members: in a large group not everybody has to. */
const EXPECTED_ANSWERS = 8;

/** By group, epoch ms. */
const givenBackAt = perProfile(() => new Map<string, number>());

/** Whether the owner didn't know something of the list when writing this. */
function isOlder(claim: GroupClaim, { counts, rosterVersion }: OwnersList): boolean {
  if (claim.infoCounts.name < (counts.name ?? 0)) return true;
  if (!claim.counts) return claim.members === null && claim.rosterVersion < rosterVersion;
  const { people } = claim.counts;
  return Object.entries(counts.people).some(([id, count]) => count > (people[id] ?? 0));
}

/** The owner's message tells nothing new of the list, and lacks nothing. */
export const isAsKept = (claim: GroupClaim, kept: OwnersList | null): boolean =>
  !(kept && isOlder(claim, kept)) && (!claim.countsSig || claim.countsSig === kept?.countsSig);

/** Null unless the owner has signed all of it. */
function listIn(
  { id: groupId, createdAt }: Group,
  claim: GroupClaim,
  owner: Sender,
  ownOrvelId: string,
): OwnersList | null {
  const { groupName: name, members, counts, rosterVersion, adminSig } = claim;
  const countsSig = ownersCountsSig(claim);
  if (!members || !counts || !adminSig || !countsSig || isNameTooLong(name)) return null;
  const { people, name: nameCount = 0 } = counts;
  const statement = { groupId, groupName: name, createdAt, people, nameCount };
  const isSigned =
    verifyGroupCounts(statement, countsSig, owner.signingKeyB64 ?? "") &&
    isFoundingList(claim, owner, ownOrvelId);
  return isSigned ? { name, members, counts, rosterVersion, adminSig, countsSig } : null;
}

/** After a message of the owner. The caller holds the group's lock. */
export async function compareWithOwner(
  identity: Identity,
  group: Group,
  claim: GroupClaim,
  sender: Sender,
): Promise<void> {
  if (sender.orvelId !== group.adminId || group.removed || group.pending) return;
  const kept = await loadOwnersList(group.id);
  if (isAsKept(claim, kept)) return;
  if (kept && isOlder(claim, kept)) return giveBack(identity, group, kept);
  const list = listIn(group, claim, sender, identity.orvelId);
  if (list) await saveOwnersList(group.id, list);
}

async function giveBack(identity: Identity, group: Group, list: OwnersList): Promise<void> {
  const { id: groupId, adminId = "", members } = group;
  const latestAt = givenBackAt().get(groupId) ?? 0;
  // A message may also have been on its way for longer than the list.
  if (Math.abs(Date.now() - latestAt) < MIN_INTERVAL_MS) return;
  const isPlain = resolveRole(group, identity.orvelId) === "member";
  if (isPlain && Math.random() * members.length > EXPECTED_ANSWERS) return;
  givenBackAt().set(groupId, Date.now());
  const asSigned = { ...group, ...list, adminSigBy: adminId, avatarImage: undefined };
  const content = { body: GROUP_META_BODY };
  const owner = await findPeer(adminId);
  await enqueueOutboxJob({
    jobId: `owner's list ${groupId}`,
    msgId: randomUuid(),
    recipientOrvelId: adminId,
    recipientPubkeyB64: owner?.publicKeyB64 ?? "",
    payload: await groupPayload(identity, asSigned, content, false),
    kind: "group",
    groupId,
    createdAt: Date.now(),
  });
  sendAnnouncementsSoon(identity);
}

/**
 * On a new phone, behind the profile that says how it is reached: if its groups come from an older
 * backup, the members answer with what has been signed since.
 */
export async function showOwnGroups(identity: Identity): Promise<void> {
  for (const group of await loadGroups()) {
    if (group.adminId !== identity.orvelId || group.removed) continue;
    await enqueueOutboxBatch(await announce(identity, group, { kind: "metadata" }));
  }
}
