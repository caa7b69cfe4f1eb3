import { getIdItem, setIdItem } from "@/platform/secureStore/idItems";
import { toB64, utf8 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { nacl, sha256 } from "./primitives";

/**
 * Whoever sends this phone a sealed envelope through the relay presents its token. Contacts learn
 * the token, the relay only its hash.
 */

const OWN_ITEM = "orvel.deliveryToken.self";
const peerItem = (orvelId: string): string => `orvel.deliveryToken.peer.${orvelId}`;

const generateDeliveryToken = (): string => toB64(nacl.randomBytes(16));

/** Over the token's text. */
export const hashDeliveryToken = (token: string): string => toB64(sha256(utf8(token)));

let reading: Promise<string> | null = null;

/** Calls at the same moment wait for one token, so that relay and contacts learn the same. */
export function getOwnDeliveryToken(): Promise<string> {
  reading ??= readOrCreate().finally(() => {
    reading = null;
  });
  return reading;
}

async function readOrCreate(): Promise<string> {
  const stored = await ss.get(OWN_ITEM);
  if (stored) return stored;
  const token = generateDeliveryToken();
  await ss.set(OWN_ITEM, token);
  return token;
}

export const setContactDeliveryToken = (orvelId: string, token: string): Promise<void> =>
  setIdItem(peerItem(orvelId), token);

export const getContactDeliveryToken = (orvelId: string): Promise<string | null> =>
  getIdItem(peerItem(orvelId));

/** A newer one stays. */
export async function forgetContactDeliveryToken(orvelId: string, token: string): Promise<void> {
  if ((await getContactDeliveryToken(orvelId)) === token) await ss.delete(peerItem(orvelId));
}
