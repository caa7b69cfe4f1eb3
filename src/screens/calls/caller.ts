import { ORVEL_ID_RE } from "@/net/relay";
import { useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";

/** How call screens show the other one, who may have been deleted meanwhile. */
export interface Caller {
  contact: Contact | undefined;
  name: string;
  /** Nobody has named them: the ID stands in letters of its own. */
  isBareId: boolean;
  /** For the picture. */
  photoUri: string | null | undefined;
  seed: string;
}

export function useCaller(orvelId: string | null): Caller {
  const contact = useContacts((s) => (orvelId ? s.get(orvelId) : undefined)) ?? undefined;
  const name = contact?.name || orvelId || "unknown";
  return {
    contact,
    name,
    isBareId: ORVEL_ID_RE.test(name),
    photoUri: contact?.avatarImage,
    seed: contact?.publicKeyB64 || orvelId || name,
  };
}
