/*
 * Sorts a scanned text by trying three readings in turn: group invite, identity link, bare ID. The
 * first that fits decides, and a text that fits none comes back as "unknown" instead of an error.
 */
import { FEDERATION } from "@/config";
import { normalizeOrvelId } from "@/crypto/orvelId";
import {
  type ParsedGroupInvite,
  type ParsedIdentityQR,
  parseGroupInviteLink,
  parseIdentityQR,
} from "@/net/inviteLinks";
import { isOfficialRelay, ORVEL_ID_RE } from "@/net/relay";

export type ScannedCode =
  | { kind: "identity"; link: ParsedIdentityQR }
  | { kind: "orvelId"; orvelId: string }
  | { kind: "group"; invite: ParsedGroupInvite }
  /** An identity on a relay that this build can't reach. */
  | { kind: "unsupportedRelay" }
  | { kind: "unknown" };

/** What the text of a QR code asks for. */
export function readScannedCode(text: string): ScannedCode {
  const invite = parseGroupInviteLink(text);
  if (invite) return { kind: "group", invite };
  const link = parseIdentityQR(text);
  if (link) {
    // With federation any relay will do. Without it, a link to any but an official relay is
    // dropped here, so the caller gets nothing to add.
    const isSupported = FEDERATION || isOfficialRelay(link.relay);
    return isSupported ? { kind: "identity", link } : { kind: "unsupportedRelay" };
  }
  // The prefix goes in any case of letters, so "CORVANE: " before a lower-case ID still leads to
  // the plain ID.
  const orvelId = normalizeOrvelId(text.replace(/^corvane:/i, ""));
  return ORVEL_ID_RE.test(orvelId) ? { kind: "orvelId", orvelId } : { kind: "unknown" };
}
