import type { Group } from "@/types/group";
import { useContacts } from "../contacts";
import { useIdentity } from "../identity";

/**
 * Whether pictures and links of this member are loaded before a tap: a stranger in a stranger's group
 * would learn from the host that, and when, somebody reads.
 */
export function isVouchedFor(
  { adminId }: Pick<Group, "adminId">,
  senderId: string | null | undefined,
): boolean {
  const { get } = useContacts.getState();
  const isAccepted = (orvelId: string) => get(orvelId) !== undefined && !get(orvelId)?.pending;
  const ownId = useIdentity.getState().identity?.orvelId;
  return [senderId, adminId].some((id) => id && (id === ownId || isAccepted(id)));
}
