import { useContacts } from "@/store/contacts";

/** How call screens show somebody of a group, who needn't be a contact. */
export function useMember(orvelId: string | null) {
  const contact = useContacts((s) => (orvelId ? s.get(orvelId) : undefined));
  const isNamed = contact && contact.name !== orvelId; // who is known from the group alone isn't
  return { name: isNamed ? contact.name : (orvelId?.slice(0, 8) ?? "?"), color: contact?.color };
}
