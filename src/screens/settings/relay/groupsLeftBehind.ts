import { relayFor } from "@/net/homeRelay";
import { canonicalRelay, type RelayRef, sameRelay } from "@/net/relay";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";

/**
 * The groups in which not everybody gets what the user writes after a move. A relay passes messages
 * on to those who live there; elsewhere they need a mailbox, and only contacts tell each other theirs.
 */
export function groupsLeftBehind(
  groups: readonly Group[],
  target: RelayRef | null,
  ownId: string,
  contactOf: (orvelId: string) => Contact | undefined,
): Group[] {
  const home = canonicalRelay(target);
  const isReached = (orvelId: string): boolean => {
    const contact = contactOf(orvelId);
    const isContact = contact !== undefined && !contact.pending;
    return isContact || orvelId === ownId || sameRelay(contact && relayFor(contact), home);
  };
  return groups.filter(({ members, removed }) => !removed && !members.every(isReached));
}
