import { useMemo } from "react";
import { isAcquaintance, useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";

/** The people whom the user can choose for something: strangers from groups are on no list. */
export function useAcquaintances(): readonly Contact[] {
  const contacts = useContacts((s) => s.contacts);
  return useMemo(() => contacts.filter(isAcquaintance), [contacts]);
}
