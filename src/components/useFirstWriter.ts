import { useEffect, useState } from "react";
import { useContacts } from "@/store/contacts";
import { hasToWriteFirst } from "@/store/contacts/firstWriter";
import { useMessages } from "@/store/messages";

/** The name of a contact whom nothing reaches before they have written; null for all others. */
export function useFirstWriter(orvelId: string): string | null {
  const contact = useContacts((s) => s.get(orvelId));
  const newest = useMessages((s) => s.previews[orvelId]);
  const [isFirst, setFirst] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it may be the one that was waited for
  useEffect(() => {
    if (!contact) return;
    let isWanted = true;
    hasToWriteFirst(contact).then(
      (isIt) => isWanted && setFirst(isIt),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [contact, newest]);
  return isFirst && contact ? contact.name : null;
}
