import type { Contact } from "@/types/contact";
import { isText } from "@/utils/json";

/** What a peer tells its contacts that it understands, inside its profile updates. */
export const CAP_SEALED_CALLS = "sealed-calls";
const CAP_SEALED_FIRST_CONTACT = "sealed-first-contact";
/** Nobody sends it: it is noted of whoever has sent this profile a list of mailboxes. */
export const CAP_MAILBOX_LIST = "mailbox-list";
/** Reads a message's id inside its envelope, which may bear another one. */
export const CAP_INNER_IDS = "inner-ids";
/** Says in all that it seals for whom that is. */
export const CAP_NAMES_RECIPIENT = "names-recipient";
export const OWN_CAPS: readonly string[] = [
  CAP_SEALED_CALLS,
  CAP_SEALED_FIRST_CONTACT,
  CAP_INNER_IDS,
  CAP_NAMES_RECIPIENT,
];

/** Begins the token that carries a 32-byte X25519 key for sealed notification previews. */
const NOTIFY_CAP_PREFIX = "nk-";

const MAX_CAPS = 16;
const KEY_BYTES = 32;
const KEY_CHARS = 52;
const BASE32 = "abcdefghijklmnopqrstuvwxyz234567";
const ORDINARY_TOKEN = /^[a-z0-9][a-z0-9-]{0,31}$/;

export function notifyCapFor(key: Uint8Array): string {
  if (key.length !== KEY_BYTES) throw new Error("notifyCapFor: key must be 32 bytes");
  let token = NOTIFY_CAP_PREFIX;
  let held = 0;
  let bits = 0;
  for (const byte of key) {
    held = ((held << 8) | byte) & 0xfff;
    for (bits += 8; bits >= 5; bits -= 5) token += BASE32.charAt((held >> (bits - 5)) & 31);
  }
  return token + BASE32.charAt((held << (5 - bits)) & 31);
}

function notifyKeyOf(token: string): Uint8Array | null {
  const text = token.slice(NOTIFY_CAP_PREFIX.length);
  if (!token.startsWith(NOTIFY_CAP_PREFIX) || text.length !== KEY_CHARS) return null;
  const key = new Uint8Array(KEY_BYTES);
  let held = 0;
  let bits = 0;
  let at = 0;
  for (const char of text) {
    const value = BASE32.indexOf(char);
    if (value < 0) return null;
    held = ((held << 5) | value) & 0xfff;
    bits += 5;
    if (bits >= 8) {
      bits -= 8;
      key[at++] = held >> bits;
    }
  }
  const leftOver = held & ((1 << bits) - 1);
  return leftOver === 0 ? key : null;
}

/** The tokens of a received list that are worth keeping; undefined when it is no list. */
export function sanitizeCaps(value: unknown): string[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const kept = new Set<string>();
  let hasNotifyKey = false;
  for (const token of value) {
    if (kept.size === MAX_CAPS) break;
    if (!isText(token)) continue;
    if (token.startsWith(NOTIFY_CAP_PREFIX)) {
      if (hasNotifyKey || !notifyKeyOf(token)) continue;
      hasNotifyKey = true;
      kept.add(token);
    } else if (ORDINARY_TOKEN.test(token)) {
      kept.add(token);
    }
  }
  return [...kept];
}

export function notifyKeyFromCaps(caps: readonly string[] | null | undefined): Uint8Array | null {
  for (const token of caps ?? []) {
    const key = notifyKeyOf(token);
    if (key) return key;
  }
  return null;
}

export const contactHasCap = (
  contact: Pick<Contact, "caps"> | null | undefined,
  token: string,
): boolean => contact?.caps?.includes(token) ?? false;

export function sameCaps(
  a: readonly string[] | null | undefined,
  b: readonly string[] | null | undefined,
): boolean {
  const [first, second] = [a ?? [], b ?? []];
  return first.length === second.length && first.every((token) => second.includes(token));
}
