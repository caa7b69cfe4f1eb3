import { sha256 } from "@/crypto/primitives";
import { toHex, utf8 } from "@/utils/encoding";

const GROUPS = 8;
const GROUP_LENGTH = 4;

const fingerprintIn = (sdp: string): string | null =>
  /a=fingerprint:\S+\s+(\S+)/i.exec(sdp)?.[1] ?? null;

/**
 * Eight groups that two people read to each other: they are the same on both phones only if the
 * connection ends at these two. Null while a description has no fingerprint.
 */
export function sessionFingerprint(localSdp: string, remoteSdp: string): string | null {
  const local = fingerprintIn(localSdp);
  const remote = fingerprintIn(remoteSdp);
  if (!local || !remote) return null;
  const pair = [local, remote].sort().join("|"); // each phone holds the other's as the remote one
  const digits = toHex(sha256(utf8(pair))).toUpperCase();
  return Array.from({ length: GROUPS }, (_, group) =>
    digits.slice(group * GROUP_LENGTH, (group + 1) * GROUP_LENGTH),
  ).join(" ");
}
