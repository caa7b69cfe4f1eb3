import { useContacts } from "@/store/contacts";
import { tryFromB64 } from "@/utils/encoding";

const KEY_BYTES = 32;

/** Null for whoever is no contact. */
export const publicKeyOf = (orvelId: string): Uint8Array | null =>
  tryFromB64(useContacts.getState().get(orvelId)?.publicKeyB64, KEY_BYTES);
