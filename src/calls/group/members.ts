import { perProfile } from "@/db/local";
import { findMember, useContacts } from "@/store/contacts";
import { useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { tryFromB64 } from "@/utils/encoding";
import { publicKeyOf } from "../publicKeyOf";

/** Who can be heard in the calls of a group. Members needn't know each other, nor be contacts. */

const KEY_BYTES = 32;
const LOOK_UP_GAP_MS = 60_000;

const withoutOwnId = (orvelIds: Iterable<string>): string[] => {
  const ownId = useIdentity.getState().identity?.orvelId;
  return [...new Set(orvelIds)].filter((id) => id !== ownId);
};

export function otherMembersOf(groupId: string | null): string[] {
  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  return group && !group.removed && !group.pending ? withoutOwnId(group.members) : [];
}

/**
 * Who can take part in the current call, the likeliest first. Nobody else, whatever a list of its
 * participants says.
 */
export function callMembers(): string[] {
  const { participants, groupId } = useGroupCall.getState();
  const members = otherMembersOf(groupId);
  const present = participants.map(({ orvelId }) => orvelId).filter((id) => members.includes(id));
  return [...new Set([...present, ...members])];
}

export const isBlocked = (orvelId: string): boolean =>
  useContacts.getState().get(orvelId)?.blocked === true;

/** Of members who are in no list of contacts any more. */
const removedKeys = perProfile(() => new Map<string, Uint8Array>());

export const keyOfMember = (orvelId: string): Uint8Array | null =>
  publicKeyOf(orvelId) ?? removedKeys().get(orvelId) ?? null;

async function learnKey(orvelId: string): Promise<void> {
  const keys = removedKeys();
  const { publicKeyB64 } = await findMember(orvelId);
  const key = tryFromB64(publicKeyB64, KEY_BYTES);
  if (key) keys.set(orvelId, key);
}

/** By group: the latest one, and when it began, epoch ms. */
const lookUps = perProfile(() => new Map<string, { begunAt: number; end: Promise<unknown> }>());

/**
 * Whoever has never written to this phone has no key here yet, and would neither hear nor be heard.
 * Ends when all are known who can be found. Never fails.
 */
export function meetMembers(groupId: string, gapMs = LOOK_UP_GAP_MS): Promise<unknown> {
  const strangers = otherMembersOf(groupId).filter((id) => !keyOfMember(id));
  if (strangers.length === 0) return Promise.resolve();
  const last = lookUps().get(groupId);
  if (last && Math.abs(Date.now() - last.begunAt) < gapMs) return last.end;
  const end = Promise.allSettled(strangers.map(learnKey));
  lookUps().set(groupId, { begunAt: Date.now(), end });
  return end;
}
