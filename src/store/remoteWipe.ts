import { verifyDetached } from "@/crypto/primitives";
import { fromB64, utf8 } from "@/utils/encoding";
import { useIdentity } from "./identity";
import { PANIC_LINK, readUsablePanicConfig } from "./lock/panicConfig";
import { wipeEverything } from "./lock/wiping";

/** The link with which users erase a phone that is out of their hands. */

export { PANIC_LINK };

/** Values that can't be decoded are left out. */
export function parseQuery(link: string): Map<string, string> {
  const parameters = new Map<string, string>();
  const at = link.indexOf("?");
  for (const piece of at < 0 ? [] : link.slice(at + 1).split("&")) {
    const end = piece.indexOf("=");
    if (end < 0) continue;
    try {
      parameters.set(piece.slice(0, end), decodeURIComponent(piece.slice(end + 1)));
    } catch {}
  }
  return parameters;
}

function isSignedBy(publicKey: Uint8Array, token: string, signatureB64: string): boolean {
  try {
    return verifyDetached(utf8(token), fromB64(signatureB64), publicKey);
  } catch {
    return false;
  }
}

/** The token that the user has stored; null when there is none, or it can't be read. */
async function storedToken(): Promise<string | null> {
  const config = await readUsablePanicConfig().catch(() => null);
  return config?.remoteTokenSig ? (config.remoteToken ?? null) : null;
}

/** True when everything is erased. A link that isn't the user's own changes nothing. Never fails. */
export async function handlePanicDeepLink(link: string): Promise<boolean> {
  if (!link.startsWith(PANIC_LINK)) return false;
  const parameters = parseQuery(link);
  const token = parameters.get("token");
  const signature = parameters.get("sig");
  const { identity } = useIdentity.getState();
  if (!token || !signature || !identity) return false;
  if (token !== (await storedToken())) return false;
  if (!isSignedBy(identity.signingPublicKey, token, signature)) return false;
  return wipeEverything();
}
