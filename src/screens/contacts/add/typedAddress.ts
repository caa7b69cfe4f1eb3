import { FEDERATION } from "@/config";
import { type ContactAddress, isOfficialRelay, parseContactAddress } from "@/net/relay";

interface TypedAddress {
  /** Null while it isn't one that can be added. */
  address: ContactAddress | null;
  /** The key of what is wrong with it. */
  problem: "addContact.invalidFormat" | "addContact.relayUnsupportedDesc" | null;
}

export function readTypedAddress(text: string): TypedAddress {
  const address = parseContactAddress(text);
  if (!address) return { address, problem: text ? "addContact.invalidFormat" : null };
  return FEDERATION || isOfficialRelay(address.relay)
    ? { address, problem: null }
    : { address: null, problem: "addContact.relayUnsupportedDesc" };
}
