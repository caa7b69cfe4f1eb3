import type { Identity } from "@/crypto/identity";
import { nacl } from "@/crypto/primitives";
import { type VaultKey, vault } from "@/crypto/vault";
import { noteUnreadable, unreadableSince } from "@/db/local";
import { inRelayTime, relayNow } from "@/net/relayClock";
import type { Contact } from "@/types/contact";
import type { ReceiveOutcome, WireEnvelope } from "@/types/wire";
import { DAY_MS } from "@/utils/durations";
import { tryFromB64 } from "@/utils/encoding";
import { opensForOthers } from "./profileKeys";

/**
 * What can't be read. The relay keeps for a month what isn't acknowledged, and sends it at every start,
 * before all that came later.
 */

/** For a sealed envelope without a valid signature. `named`: its writer, as it says. Fails when the vault does. */
export async function judgeUnopened(
  envelope: WireEnvelope,
  identity: Identity,
  named: Contact | null,
): Promise<ReceiveOutcome> {
  const { to, ciphertext, nonce, epk } = envelope;
  const box = tryFromB64(ciphertext);
  const boxNonce = tryFromB64(nonce, nacl.box.nonceLength);
  const senderKey = tryFromB64(epk, nacl.box.publicKeyLength);
  if (!box || !boxNonce || !senderKey) return "dropped";
  const opensWith = (key: VaultKey): boolean => {
    const content = vault.boxOpen(key, box, boxNonce, senderKey);
    content?.fill(0);
    return content !== null;
  };
  if (opensWith(identity.secretKey)) {
    const isKeyYetToCome = named && !named.blocked && !named.signingPublicKeyB64;
    return isKeyYetToCome ? "retry" : judgeUnreadable(envelope);
  }
  if (to === identity.orvelId) return "dropped";
  // All profiles of the phone share the mailboxes.
  return (await opensForOthers(identity, opensWith)) === false ? "dropped" : "retry";
}

/** It goes a day after this phone has first seen it: until then its sender may become known. */
export async function judgeUnreadable({
  nonce,
  createdAt = 0,
}: WireEnvelope): Promise<ReceiveOutcome> {
  if (!tryFromB64(nonce, nacl.box.nonceLength)) return "dropped"; // no key opens it
  if (inRelayTime(createdAt) > Date.now()) return "retry"; // this phone's date may be wrong
  return isOver(await noteUnreadable(nonce)) ? "dropped" : "retry";
}

/** Whether it was judged so a day ago. */
export const isKnownRubbish = async ({ nonce }: WireEnvelope): Promise<boolean> =>
  isOver(await unreadableSince(nonce));

const isOver = (since: number | null): boolean =>
  since !== null && Math.min(Date.now(), relayNow()) - since >= DAY_MS;
