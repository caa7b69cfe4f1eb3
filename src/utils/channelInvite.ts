/*
 * Turns a channel's id, public key, optional capability and approval flag into a link, and such a
 * link back into them. Both directions write bytes as base32 with one digit table and insist on
 * the same byte lengths. Building throws when a part has the wrong length; parsing takes a value
 * of whatever type and answers null for a link that it can't read.
 */
import { fromB64, toB64 } from "./encoding";
import { isText } from "./json";

/**
 * The link by which a channel is shared. With the capability its holder is a member; without it
 * the holder applies.
 */

export const CHANNEL_LINK = "corvane://channel/";

/**
 * A digit's place is its value. I, L, O and U are missing, so a text that holds one is refused,
 * not read as a similar digit.
 */
const DIGITS = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";
const ID_BYTES = 16;
const KEY_BYTES = 32;

export interface ChannelInvite {
  channelId: string;
  channelEd25519Pub: Uint8Array;
  capability: Uint8Array | null;
  approvalGated: boolean;
}

function toBase32(bytes: Uint8Array): string {
  let text = "";
  let bits = 0;
  let held = 0;
  for (const byte of bytes) {
    // At most 4 bits are left from the byte before, so 12 bits hold them and the new 8.
    held = ((held << 8) | byte) & 0xfff;
    bits += 8;
    while (bits >= 5) {
      bits -= 5;
      text += DIGITS.charAt((held >> bits) & 31);
    }
  }
  // The rest is filled up with zero bits: 16 bytes are 128 bits, which make 25 digits and leave 3
  // bits for a 26th.
  return bits > 0 ? text + DIGITS.charAt((held << (5 - bits)) & 31) : text;
}

/** Null unless it gives exactly so many bytes. Bits that are left over don't count. */
function fromBase32(text: string, length: number): Uint8Array | null {
  // 26 digits carry 130 bits, enough for 16 bytes; 52 carry 260, enough for 32.
  if (Math.floor((text.length * 5) / 8) !== length) return null;
  const bytes = new Uint8Array(length);
  let at = 0;
  let bits = 0;
  let held = 0;
  for (const digit of text.toUpperCase()) {
    const value = DIGITS.indexOf(digit);
    if (value < 0) return null;
    held = ((held << 5) | value) & 0xfff;
    bits += 5;
    if (bits >= 8) {
      bits -= 8;
      bytes[at++] = (held >> bits) & 0xff;
    }
  }
  return bytes;
}

export function buildInviteLink(invite: ChannelInvite): string {
  const { channelEd25519Pub, capability, approvalGated } = invite;
  const need = (bytes: Uint8Array, length: number, what: string) => {
    if (bytes.length !== length) {
      throw new Error(`buildInviteLink: ${what} must be ${length} bytes`);
    }
  };
  const id = fromB64(invite.channelId);
  need(id, ID_BYTES, "channelId");
  need(channelEd25519Pub, KEY_BYTES, "pubkey");
  // Null means a link without capability; an empty array is truthy and fails the length check.
  if (capability) need(capability, KEY_BYTES, "capability");
  const parameters = [
    ...(capability ? [`k=${toBase32(capability)}`] : []),
    ...(approvalGated ? ["p=1"] : []),
  ];
  const path = `${CHANNEL_LINK}${toBase32(id)}/${toBase32(channelEd25519Pub)}`;
  return parameters.length > 0 ? `${path}?${parameters.join("&")}` : path;
}

function parametersOf(query: string): Map<string, string> {
  const pieces = query.split("&").filter((piece) => piece !== "");
  return new Map(
    pieces.map((piece) => {
      // Only the first "=" separates: "k=a=b" gives "a=b". Of a repeated name, the Map keeps the
      // last value.
      const [name = "", ...value] = piece.split("=");
      return [name, value.join("=")];
    }),
  );
}

export function parseInviteLink(link: unknown): ChannelInvite | null {
  if (!isText(link) || !link.startsWith(CHANNEL_LINK)) return null;
  const [path = "", query = ""] = link.slice(CHANNEL_LINK.length).split("?");
  const [idText = "", keyText = "", ...others] = path.split("/");
  const id = fromBase32(idText, ID_BYTES);
  const channelEd25519Pub = fromBase32(keyText, KEY_BYTES);
  // A slash at the end adds an empty piece to `others`, so that link is refused too.
  if (!id || !channelEd25519Pub || others.length > 0) return null;
  const parameters = parametersOf(query);
  const capabilityText = parameters.get("k");
  const capability = capabilityText === undefined ? null : fromBase32(capabilityText, KEY_BYTES);
  // A capability that is there but unreadable spoils the whole link; otherwise its holder would
  // silently become an applicant.
  if (capabilityText !== undefined && !capability) return null;
  const approvalGated = parameters.get("p") === "1";
  return { channelId: toB64(id), channelEd25519Pub, capability, approvalGated };
}

/** Each part has its length, whatever stands right behind it. */
const LINK_IN_TEXT = new RegExp(`${CHANNEL_LINK}\\w{26}/\\w{52}(?:\\?(?:k=\\w{52}|p=1))?`);

/** The link in a whole message, such as the one that invites somebody; else the text as it is. */
export function inviteLinkIn(text: string): string {
  // The whole text is tried first, because the pattern takes one parameter at most and would cut a
  // link that has both.
  const written = text.trim();
  return parseInviteLink(written) ? written : (LINK_IN_TEXT.exec(written)?.[0] ?? written);
}
