import { openForeignBox } from "@/crypto/foreignBox";
import { nacl } from "@/crypto/primitives";
import { vault } from "@/crypto/vault";
import { getSocket } from "@/socket/relaySocket";
import { useIdentity } from "@/store/identity";
import { fromUtf8, toB64, utf8 } from "@/utils/encoding";
import { isText, parseRecord } from "@/utils/json";
import type { SealedText } from "../sealing";
import {
  type CallSignal,
  type CallSignalEvent,
  routeCallSignal,
  routeCallSignalItems,
} from "../signalRouter";
import { isBlocked, keyOfMember } from "./members";

/**
 * What members of a group call tell each other. Each signal is sealed for one of them with the keys of
 * both, and says who it is from: on the plain way nobody else does.
 */

const BOX_VERSION = 1;

/** Null for whom there is no key. */
export function sealSignal(recipientId: string, payload: string): SealedText | null {
  const { identity } = useIdentity.getState();
  const theirKey = keyOfMember(recipientId);
  if (!identity || !theirKey) return null;
  const content = JSON.stringify({ v: BOX_VERSION, from: identity.orvelId, payload });
  const nonce = nacl.randomBytes(nacl.box.nonceLength);
  try {
    const ciphertext = vault.box(identity.secretKey, utf8(content), nonce, theirKey);
    return { ciphertext: toB64(ciphertext), nonce: toB64(nonce) };
  } catch {
    return null; // the own key is locked
  }
}

/** False when it can't be sealed for the recipient, or can't leave. */
export function sendToMember(
  event: CallSignalEvent,
  callId: string,
  recipientId: string,
  payload = "",
): boolean {
  const socket = getSocket();
  const box = sealSignal(recipientId, payload);
  return Boolean(socket && box && routeCallSignal(socket, event, recipientId, { callId, ...box }));
}

/** Those without a key get nothing. */
export function sendToMembers(
  event: CallSignalEvent,
  base: CallSignal,
  recipientIds: readonly string[],
  payload = "",
): void {
  const socket = getSocket();
  if (!socket) return;
  const items = recipientIds.flatMap((to) => {
    const box = sealSignal(to, payload);
    return box ? [{ to, ...box }] : [];
  });
  if (items.length > 0) routeCallSignalItems(socket, event, base, items);
}

export interface OpenedSignal {
  from: string;
  payload: string;
}

function openSignalFrom(candidateId: string, { ciphertext, nonce }: SealedText): string | null {
  const { identity } = useIdentity.getState();
  const theirKey = keyOfMember(candidateId);
  if (!identity || !theirKey || isBlocked(candidateId)) return null;
  try {
    const opened = openForeignBox(identity.secretKey, ciphertext, nonce, theirKey);
    const { v, from, payload } = parseRecord(opened && fromUtf8(opened)) ?? {};
    return v === BOX_VERSION && from === candidateId && isText(payload) ? payload : null;
  } catch {
    return null; // the own key is locked
  }
}

/** Tells by the key who of the candidates it is from. A sender that is known must be one of them. */
export function openSignal(
  { ciphertext, nonce }: CallSignal,
  candidateIds: readonly string[],
  senderId?: string,
): OpenedSignal | null {
  if (!isText(ciphertext) || !isText(nonce)) return null;
  for (const from of candidateIds) {
    if (senderId !== undefined && senderId !== from) continue;
    const payload = openSignalFrom(from, { ciphertext, nonce });
    if (payload !== null) return { from, payload };
  }
  return null;
}
