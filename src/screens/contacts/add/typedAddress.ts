import { FEDERATION } from "@/config";
import { type ContactAddress, isOfficialRelay, parseContactAddress } from "@/net/relay";

interface TypedAddress {
  /** Null while it isn't one that can be added. */
  address: ContactAddress | null;
  /** The key of what is wrong with it. */
  problem: "addContact.invalidFormat" | "addContact.relayUnsupportedDesc" | null;
}

const ID_DIGITS = /^(.{3})(.{4})(.{4})$/;

/** As people write an ID down and read it out: without hyphens, and with letters that none has. */
function asWritten(text: string): string {
  const [id = "", ...relay] = text.split("@");
  const digits = id.toUpperCase().replace(/[\s\p{Pd}]/gu, "");
  const orvelId = digits.replaceAll("O", "0").replace(/[IL]/g, "1").replace(ID_DIGITS, "$1-$2-$3");
  return [orvelId, ...relay].join("@");
}

export function readTypedAddress(text: string): TypedAddress {
  const address = parseContactAddress(asWritten(text));
  if (!address) return { address, problem: text ? "addContact.invalidFormat" : null };
  return FEDERATION || isOfficialRelay(address.relay)
    ? { address, problem: null }
    : { address: null, problem: "addContact.relayUnsupportedDesc" };
}
