import type { Identity } from "@/crypto/identity";
import { enqueueOutboxBatch, mayRepeat, perProfile } from "@/db/local";
import type { Group } from "@/types/group";
import { sendSoon } from "../outbox/flush";
import type { GroupClaim } from "./payload";
import { announce } from "./send";

/**
 * Whoever writes to a group that the user has left, or deleted for everyone, may have gone back to an older
 * backup, and would do so for good.
 */

/** What was answered since the start, by person and group. */
const answers = perProfile(() => new Map<string, Map<string, Group>>());

export async function answerAsLeft(
  identity: Identity,
  { groupId, groupName, adminId, createdAt }: GroupClaim,
  senderId: string,
  ownCount: number,
): Promise<void> {
  const given = answers().get(senderId) ?? new Map<string, Group>();
  if (!adminId || given.has(groupId)) return;
  const left: Group = {
    id: groupId,
    name: groupName,
    members: [senderId],
    createdAt: createdAt ?? 0,
    adminId,
    counts: { people: { [identity.orvelId]: ownCount }, info: 0 },
  };
  await tell(identity, left);
  answers().set(senderId, given.set(groupId, left));
}

/** To somebody who may have missed the answer: a new phone can't read what its old one was sent. */
export async function repeatLeaving(identity: Identity, memberId: string): Promise<void> {
  for (const left of answers().get(memberId)?.values() ?? []) {
    if (await mayRepeat(memberId, `left ${left.id}`)) await tell(identity, left);
  }
}

async function tell(identity: Identity, left: Group): Promise<void> {
  await enqueueOutboxBatch(await announce(identity, left, { kind: "left" }));
  sendSoon(identity);
}
