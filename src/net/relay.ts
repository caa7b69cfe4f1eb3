import { ONION_URL } from "@/config";
import { normalizeOrvelId } from "@/crypto/orvelId";
import type { RelayRef } from "@/types/wire";
import { isText } from "@/utils/json";

export type { RelayRef } from "@/types/wire";

/** How relays and the people on them are named. Null stands for the official relay. */

export interface ContactAddress {
  orvelId: string;
  relay: RelayRef | null;
}

export const ONION_V3_RE = /^[a-z2-7]{56}\.onion$/;
export const ORVEL_ID_RE = /^[0-9A-HJKMNP-TV-Z]{3}-[0-9A-HJKMNP-TV-Z]{4}-[0-9A-HJKMNP-TV-Z]{4}$/;
const MAX_ONION_TEXT_LENGTH = 512;
const MAX_ADDRESS_LENGTH = 256;
const SHORT_NAME_LENGTH = 14;
const SHOWN_END_LENGTH = 6;

/** The onion host in a text that may also hold a scheme, a port and a path. */
export function normalizeOnion(text: unknown): string | null {
  if (!isText(text)) return null;
  const address = text.trim().toLowerCase();
  if (address.length > MAX_ONION_TEXT_LENGTH) return null;
  const [host = ""] = address.replace(/^[a-z]+:\/\//, "").split(/[/:]/);
  return ONION_V3_RE.test(host) ? host : null;
}

export function relayRefFromOnion(text: unknown): RelayRef | null {
  const onion = normalizeOnion(text);
  return onion ? { onion } : null;
}

export const OFFICIAL_RELAY: RelayRef | null = relayRefFromOnion(ONION_URL);

type MaybeRelay = RelayRef | null | undefined;

export const sameRelay = (a: MaybeRelay, b: MaybeRelay): boolean =>
  (a?.onion ?? null) === (b?.onion ?? null);

export const isOfficialRelay = (ref: MaybeRelay): boolean => !ref || sameRelay(ref, OFFICIAL_RELAY);

export const canonicalRelay = (ref: MaybeRelay): RelayRef | null =>
  ref && !isOfficialRelay(ref) ? ref : null;

export const relayBaseUrl = (onion: string): string => `http://${onion}`;

export const withoutTrailingSlash = (url: string): string => url.replace(/\/$/, "");

/** "abcdef…uvwxyz.onion", for display. */
export function shortOnion(onion: string): string {
  const name = onion.replace(/\.onion$/, "");
  if (name.length <= SHORT_NAME_LENGTH) return onion;
  return `${name.slice(0, SHOWN_END_LENGTH)}…${name.slice(-SHOWN_END_LENGTH)}.onion`;
}

/** "<Orvel ID>" or "<Orvel ID>@<onion host>"; null when either part is wrong. */
export function parseContactAddress(text: unknown): ContactAddress | null {
  if (!isText(text)) return null;
  const address = text.trim();
  if (address.length > MAX_ADDRESS_LENGTH) return null;
  const at = address.indexOf("@");
  const orvelId = normalizeOrvelId(at < 0 ? address : address.slice(0, at));
  if (!ORVEL_ID_RE.test(orvelId)) return null;
  if (at < 0) return { orvelId, relay: null };
  const relay = relayRefFromOnion(address.slice(at + 1));
  return relay && { orvelId, relay };
}

export const formatContactAddress = (orvelId: string, relay?: RelayRef | null): string =>
  relay ? `${orvelId}@${relay.onion}` : orvelId;

/** Whether a link may be followed at all: by https, or to an onion host. */
export function isSecureUrl(url: string | null | undefined): boolean {
  try {
    const { protocol, hostname } = new URL(url ?? "");
    return protocol === "https:" || (protocol === "http:" && /\.onion$/i.test(hostname));
  } catch {
    return false;
  }
}
