import { nacl } from "@/crypto/primitives";
import type { SealedEnvelope } from "@/crypto/sealedSender";
import { randomUuid } from "@/crypto/uuid";
import { vault } from "@/crypto/vault";
import { getSocket } from "@/socket/relaySocket";
import { deliverEnvelope } from "@/socket/sending/routes";
import { findPeer } from "@/store/contacts";
import { OWN_CAPS } from "@/utils/caps";
import { fromB64, fromUtf8, toB64 } from "@/utils/encoding";
import { isRecord, isText, parseRecord } from "@/utils/json";

/**
 * Modified apps, and older ones. One keeps what others have sealed for it, and seals the same signed
 * words for somebody else:
 *
 *   await mallory.app.keepSealed();                            // after each start
 *   await anna.app.write(mallory.orvelId, "for you alone");    // until then there is nothing to pass on
 *   await mallory.app.passOn(anna.orvelId, carla.orvelId);     // also when Carla has blocked him
 */

type Kind = "message" | "invite";

/** The latest of each, with its signature, by kind and writer. */
const kept = new Map<string, Uint8Array>();
const nameOf = (kind: Kind, from: string): string => `${kind} ${from}`;

export function keepSealed(): void {
  const { boxOpen } = vault;
  vault.boxOpen = (...box) => {
    const opened = boxOpen(...box);
    const { i } = parseRecord(opened && fromUtf8(opened)) ?? {};
    const { from, payload } = (isText(i) && parseRecord(fromUtf8(fromB64(i)))) || {};
    if (opened && isText(from) && isText(payload)) {
      kept.set(nameOf(payload.startsWith("{") ? "invite" : "message", from), opened.slice());
    }
    return opened;
  };
}

/** As the sender's phone does with what it has signed. */
export function sealAnew(signed: Uint8Array, recipientKey: Uint8Array): SealedEnvelope {
  const { publicKey, secretKey } = nacl.box.keyPair();
  const nonce = nacl.randomBytes(nacl.box.nonceLength);
  const ciphertext = nacl.box(signed, nonce, recipientKey, secretKey);
  return { ciphertext: toB64(ciphertext), nonce: toB64(nonce), epk: toB64(publicKey) };
}

async function sealKept(kind: Kind, from: string, to: string): Promise<SealedEnvelope | null> {
  const signed = kept.get(nameOf(kind, from));
  const recipient = await findPeer(to);
  return signed && recipient ? sealAnew(signed, fromB64(recipient.publicKeyB64)) : null;
}

/** The latest message of `from`, to the mailbox of `to`. False when none was kept. */
export async function passOn(from: string, to: string): Promise<boolean> {
  const wire = await sealKept("message", from, to);
  if (wire) await deliverEnvelope(to, { event: "envelope:v2", wire }, randomUuid());
  return wire !== null;
}

/** The latest call of `from`, so that the phone of `to` rings. */
export async function passOnCall(from: string, to: string): Promise<boolean> {
  const wire = await sealKept("invite", from, to);
  const call = { to, callId: randomUuid(), media: "audio", ...wire };
  if (wire) getSocket()?.emit("call:invite:v2", call);
  return wire !== null;
}

/** An older app: what it seals says to nobody for whom it is. After each start. */
export function nameNoRecipients(): void {
  const { stringify } = JSON;
  JSON.stringify = (value: unknown, ...how: never[]) =>
    stringify(isRecord(value) && value.toKey ? { ...value, toKey: undefined } : value, ...how);
  forgetCaps(["names-recipient"]);
}

/** An app from before them. */
export function forgetCaps(caps: readonly string[]): void {
  for (const cap of caps) (OWN_CAPS as string[]).splice(OWN_CAPS.indexOf(cap), 1);
}
