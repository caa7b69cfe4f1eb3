import { useContacts } from "@/store/contacts";

/** How call screens show somebody of a group, who needn't be a contact. */
export function useMember(orvelId: string | null) {
  const contact = useContacts((s) => (orvelId ? s.get(orvelId) : undefined));
  return { name: contact?.name ?? orvelId?.slice(0, 8) ?? "?", color: contact?.color };
}
