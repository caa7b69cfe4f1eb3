import type { Group } from "@/types/group";
import { isAccepted, useContacts } from "../contacts";
import { useIdentity } from "../identity";

/**
 * Whether pictures and links of this member are loaded before a tap: a stranger in the group of another
 * one, or of somebody who is blocked, would learn from the host that, and when, somebody reads.
 */
export function isVouchedFor(
  { adminId }: Pick<Group, "adminId">,
  senderId: string | null | undefined,
): boolean {
  const { get } = useContacts.getState();
  const isTrusted = (orvelId: string) => {
    const contact = get(orvelId);
    return contact !== undefined && isAccepted(contact);
  };
  const ownId = useIdentity.getState().identity?.orvelId;
  return [senderId, adminId].some((id) => id && (id === ownId || isTrusted(id)));
}
