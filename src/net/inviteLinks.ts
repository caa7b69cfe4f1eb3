/*
 * Writes and reads the links by which people and groups are shared. The encoders put a common path
 * behind the prefix of the scheme or of the web origin; the parsers turn the web form into the
 * scheme first, and so know only one syntax. The finders cut candidates out of a message by a
 * pattern and leave the verdict to the parsers. A text that is no proper link gives null, while
 * writing an incomplete relay address throws.
 */
import { UNIVERSAL_LINK_HOST } from "@/config";
import { keyMatchesOrvelId, normalizeOrvelId } from "@/crypto/orvelId";
import { tryFromB64 } from "@/utils/encoding";
import { isText } from "@/utils/json";
import { oneLine } from "@/utils/oneLine";
import { ORVEL_ID_RE, type RelayRef, relayRefFromOnion } from "./relay";

/**
 * What QR codes and shared links say: who somebody is, or which group to join. Each exists in the
 * app's own scheme, and on a web origin whose links open the app.
 */

const IDENTITY_ORIGIN = `${UNIVERSAL_LINK_HOST}/a#`;
/**
 * In both web forms the content stands behind "#", which browsers don't send to the server.
 */
const GROUP_ORIGIN = `${UNIVERSAL_LINK_HOST}/g#`;
const SCHEME = "corvane://";
const GROUP_SCHEME = `${SCHEME}group/`;
const KEY_BYTES = 32;

export interface IdentityAddress {
  orvelId: string;
  publicKeyB64: string;
  /** Null: the official relay. */
  relay?: RelayRef | null;
  /** Goes with a relay. */
  mailboxRootB64?: string | null;
}

/**
 * No field is missing here, but the relay and the mailbox root are null for a v1 link.
 */
export type ParsedIdentityQR = Required<IdentityAddress>;

export interface ParsedGroupInvite {
  groupId: string;
  groupName: string;
  adminId: string;
}

/** The link in the app's scheme; null for any other text. */
export function universalToScheme(link: unknown): string | null {
  if (!isText(link)) return null;
  if (link.startsWith(GROUP_ORIGIN)) return GROUP_SCHEME + link.slice(GROUP_ORIGIN.length);
  if (link.startsWith(IDENTITY_ORIGIN)) return SCHEME + link.slice(IDENTITY_ORIGIN.length);
  return null;
}

function identityPath(address: IdentityAddress, encoder: string): string {
  const { orvelId, publicKeyB64, relay, mailboxRootB64 } = address;
  // Base64 may hold "/", which would otherwise count as a further part of the path.
  const key = encodeURIComponent(publicKeyB64);
  if (!relay) return `v1/${orvelId}/${key}`;
  // `parseIdentityQR` refuses a v2 link without the root, so none is written. `encoder` only names
  // the caller in the message.
  if (!mailboxRootB64) {
    throw new Error(`${encoder}: a custom relay address needs the mailbox root`);
  }
  return `v2/${orvelId}/${key}/${relay.onion}/${encodeURIComponent(mailboxRootB64)}`;
}

export const encodeIdentityQR = (address: IdentityAddress): string =>
  SCHEME + identityPath(address, "encodeIdentityQR");

export const encodeIdentityLink = (address: IdentityAddress): string =>
  IDENTITY_ORIGIN + identityPath(address, "encodeIdentityLink");

/** Null for a part that isn't encoded as it should be. */
function decodePart(part: string | undefined): string | null {
  // `decodeURIComponent` throws on an escape such as "%2". A missing part becomes an empty text,
  // which the checks of the callers refuse.
  try {
    return decodeURIComponent(part ?? "");
  } catch {
    return null;
  }
}

/**
 * Decodes to exactly 32 bytes. The mailbox root is held to the same length.
 */
const isKey = (text: string | null): text is string => tryFromB64(text, KEY_BYTES) !== null;

export function parseIdentityQR(link: unknown): ParsedIdentityQR | null {
  if (!isText(link)) return null;
  const text = universalToScheme(link) ?? link;
  const [, version, rest = ""] = /^corvane:\/\/(v1|v2)\/(.*)$/s.exec(text) ?? [];
  const [id = "", key, onion, root, ...others] = rest.split("/");
  // A v1 link has two parts behind the version, a v2 link four. "v1/id/key/" splits into three,
  // the last one empty but not undefined, and is refused.
  const isComplete = version === "v2" ? root !== undefined : onion === undefined;
  if (!version || key === undefined || !isComplete || others.length > 0) return null;

  const orvelId = normalizeOrvelId(id);
  const publicKeyB64 = decodePart(key)?.trim() ?? null;
  if (!ORVEL_ID_RE.test(orvelId) || !isKey(publicKeyB64)) return null;
  // Ties the two together: somebody's id with another's key is no address.
  if (!keyMatchesOrvelId(publicKeyB64, orvelId)) return null;
  if (version === "v1") return { orvelId, publicKeyB64, relay: null, mailboxRootB64: null };

  const relay = relayRefFromOnion(onion);
  const mailboxRootB64 = decodePart(root);
  // Both or nothing: a bad relay or root doesn't turn the link into one for the official relay.
  return relay && isKey(mailboxRootB64) ? { orvelId, publicKeyB64, relay, mailboxRootB64 } : null;
}

/** Both forms. A key ends in an escaped "=", whatever stands right behind it. */
const KEY_PART = "[\\w%]+?%3D";
/**
 * `matchAll` demands the "g" flag. It works on a copy of the pattern, so no position is carried
 * from one message to the next.
 */
const LINK_IN_TEXT = new RegExp(
  `(?:${SCHEME}|${IDENTITY_ORIGIN})` +
    `(?:v1/[^\\s/]+/${KEY_PART}|v2/[^\\s/]+/${KEY_PART}/[^\\s/]+/${KEY_PART})`,
  "g",
);

/** In a whole message, such as the one that invites somebody. */
export function findIdentityLink(text: string): ParsedIdentityQR | null {
  for (const [link] of text.matchAll(LINK_IN_TEXT)) {
    // A candidate that only looks like a link doesn't end the search; the next one gets its turn.
    const address = parseIdentityQR(link);
    if (address) return address;
  }
  // Takes what the pattern misses but the parser allows, such as a link with spaces around the id.
  return parseIdentityQR(text.trim());
}

/**
 * The id at the end is matched by its length of 13 characters, so a word right behind it isn't
 * taken along.
 */
const GROUP_LINK_IN_TEXT = new RegExp(
  `(?:${GROUP_SCHEME}|${GROUP_ORIGIN})v1/[^\\s/]+/[^\\s/]+/[\\w-]{13}`,
  "g",
);

/**
 * A name like "Anna / Ben" stays one part, since its "/" is escaped to "%2F".
 */
const groupPath = ({ groupId, groupName, adminId }: ParsedGroupInvite): string =>
  `v1/${[groupId, groupName, adminId].map(encodeURIComponent).join("/")}`;

export const encodeGroupInviteLink = (invite: ParsedGroupInvite): string =>
  GROUP_SCHEME + groupPath(invite);

export const encodeGroupInviteLinkUniversal = (invite: ParsedGroupInvite): string =>
  GROUP_ORIGIN + groupPath(invite);

export function parseGroupInviteLink(link: unknown): ParsedGroupInvite | null {
  if (!isText(link)) return null;
  const text = universalToScheme(link) ?? link;
  const start = `${GROUP_SCHEME}v1/`;
  if (!text.startsWith(start)) return null;
  const parts = text.slice(start.length).split("/");
  // Split before decoding, so an escaped "/" in a name doesn't separate. A missing or malformed
  // part becomes undefined and fails below; parts after the third are dropped.
  const [groupId, name, admin] = parts.map((part) => decodePart(part)?.trim());
  const adminId = normalizeOrvelId(admin ?? "");
  // "A", a line break and "B" become "A B". Trimmed once more, because `oneLine` may leave a space
  // at the edge.
  const groupName = oneLine(name ?? "").trim();
  // The admin must have the form of an id, so that a link can't bring any other text in that
  // field.
  return groupId && groupName && ORVEL_ID_RE.test(adminId) ? { groupId, groupName, adminId } : null;
}

/** In a whole message, such as the one that invites somebody. */
export function findGroupInvite(text: string): ParsedGroupInvite | null {
  for (const [link] of text.matchAll(GROUP_LINK_IN_TEXT)) {
    const invite = parseGroupInviteLink(link);
    if (invite) return invite;
  }
  return parseGroupInviteLink(text.trim());
}
