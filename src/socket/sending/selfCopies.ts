import {
  type DeviceSync,
  decryptWithRatchet,
  encryptWithRatchet,
  envelopeForOwnDevices,
  type InnerMessage,
  openEnvelope,
} from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { carriesMessage } from "@/crypto/innerEnvelope";
import { forgetMirroredOpk } from "@/crypto/prekeyMirror";
import {
  cloneState,
  initRatchet,
  type RatchetSession,
  reviveRatchetState,
  type X3dhInit,
} from "@/crypto/ratchet";
import { randomUuid } from "@/crypto/uuid";
import { vault } from "@/crypto/vault";
import { performX3DH } from "@/crypto/x3dh";
import { setIdItem } from "@/db/idItems";
import {
  deleteOpkSecret,
  getMessage,
  guardProfile,
  isOpeningUsed,
  saveReceipt,
  saveSpkSecret,
  slotItem,
} from "@/db/local";
import { useMessages } from "@/store/messages";
import type { WireEnvelope } from "@/types/wire";
import { fromB64 } from "@/utils/encoding";
import { isNumber, isText, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { fetchInBackground } from "../receiving/bubbles";
import { blobsOf, resolveReceivedText } from "../receiving/text";
import { getSocket, type RelaySocket } from "../relaySocket";
import { isOutdated, sessionText, withSessionLock } from "../sessions";
import { answerOpening } from "../sessions/openingKeys";
import { fetchBundle } from "../sessions/preKeyBundle";
import type { PayloadType } from "./payload";

/**
 * What is written on one device shows on the user's others. They share one ratchet session, of the
 * identity with itself, and get the copies only while they are connected.
 */

export const NO_SELF_COPY_TYPES: ReadonlySet<string> = new Set<PayloadType>([
  "typing",
  "read_receipt",
  "msg_delete",
  "sender_key_dist",
  "call_signal",
]);

const MIN_LIFETIME_S = 5;

interface SelfCopyPayload {
  type: "self_copy";
  selfCopy: true;
  msgId: string;
  /** The peer's Orvel ID. */
  chatId: string;
  /** The payload as the peer got it. */
  inner: string;
  /** Epoch ms. */
  sentAt: number;
}

const sessionItem = ({ secretKey, orvelId }: Identity): string =>
  slotItem(secretKey.slot, `self.ratchet.${orvelId}`);

/** Null when there is none that can be read. */
async function getSelfRatchet(identity: Identity): Promise<RatchetSession | null> {
  try {
    const stored = await ss.get(sessionItem(identity));
    return stored ? reviveRatchetState(stored, identity.secretKey.slot) : null;
  } catch {
    return null;
  }
}

const saveSelfRatchet = (orvelId: string, session: RatchetSession): Promise<void> =>
  setIdItem(slotItem(session.slot, `self.ratchet.${orvelId}`), sessionText(session), session.slot);

/**
 * A new session, not saved yet. It does without a one-time prekey, whose secret only one of the
 * devices would have, and maybe this one.
 */
async function initSelfSession(identity: Identity, socket: RelaySocket): Promise<RatchetSession> {
  if (getSocket() !== socket) throw new Error("socket_unavailable");
  const { signedPreKey } = await fetchBundle(identity.orvelId, null);
  const { rootKey, myEphemeralPublicKeyB64 } = performX3DH(identity, {
    identityKeyB64: identity.publicKeyB64,
    signingPublicKeyB64: identity.signingPublicKeyB64,
    signedPreKey,
  });
  try {
    const peerKey = fromB64(signedPreKey.publicKeyB64);
    return {
      ...initRatchet(identity.secretKey.slot, rootKey, peerKey, true),
      x3dhInit: { aliceEKB64: myEphemeralPublicKeyB64, spkId: signedPreKey.keyId, opkId: null },
    };
  } finally {
    rootKey.fill(0);
  }
}

async function sessionForCopy(identity: Identity, socket: RelaySocket): Promise<RatchetSession> {
  const held = await getSelfRatchet(identity);
  if (held && !isOutdated(held)) return held;
  try {
    return await initSelfSession(identity, socket);
  } catch (error) {
    if (held) return held;
    throw error;
  }
}

/** Never fails: a copy that can't be sent is dropped. */
export async function sendSelfCopy(
  socket: RelaySocket,
  identity: Identity,
  chatId: string,
  messageId: string,
  inner: string,
  { viewOnce = false, ephemeralSeconds = 0 } = {},
): Promise<void> {
  if (viewOnce || (ephemeralSeconds > 0 && ephemeralSeconds < MIN_LIFETIME_S)) return;
  const copy: SelfCopyPayload = {
    type: "self_copy",
    selfCopy: true,
    msgId: messageId,
    chatId,
    inner,
    sentAt: Date.now(),
  };
  const encrypt = async (): Promise<WireEnvelope> => {
    const session = await sessionForCopy(identity, socket);
    const ratchet = encryptWithRatchet(session, JSON.stringify(copy));
    await saveSelfRatchet(identity.orvelId, session);
    const { x3dhInit: x3dh } = session;
    return envelopeForOwnDevices(identity, { ratchet, ...(x3dh && { x3dh }) });
  };
  try {
    socket.emit("envelope", await withSessionLock(identity.orvelId, encrypt));
  } catch {}
}

/** Never fails: what can't be read is ignored. */
export async function handleSelfCopy(
  { id, ciphertext, nonce }: WireEnvelope,
  identity: Identity,
): Promise<void> {
  try {
    const box = { ciphertextB64: ciphertext, nonceB64: nonce };
    const inner = openEnvelope(box, identity.publicKey, identity.secretKey);
    if (inner?.from !== identity.orvelId || !inner.selfCopy) return;
    if (inner.deviceSync) await keepPreKey(inner.deviceSync, identity);
    else if (carriesMessage(inner)) {
      await withSessionLock(identity.orvelId, () => takeCopy(inner, identity, id));
    }
  } catch {}
}

/** So that this device, too, can answer sessions opened with it. */
async function keepPreKey({ spkId, spkSecretB64 }: DeviceSync, identity: Identity): Promise<void> {
  const { key, stored } = vault.openStored(identity.secretKey.slot, "x25519prekey", spkSecretB64);
  vault.release(key);
  await saveSpkSecret(spkId, stored);
}

async function takeCopy(
  inner: InnerMessage,
  identity: Identity,
  envelopeId: string,
): Promise<void> {
  const checkProfile = guardProfile();
  const spend = async (opening: X3dhInit | undefined) => {
    checkProfile();
    await spendOpening(opening, identity, envelopeId);
  };
  const held = await getSelfRatchet(identity);
  checkProfile();
  const known = held && readInHeld(held, inner);
  if (known) {
    await showCopy(known.text);
    await saveSelfRatchet(identity.orvelId, known.session);
    await spend(held.x3dhInit);
    return;
  }
  const opened = await readOpening(held, inner, identity);
  checkProfile();
  if (!opened || !(await showCopy(opened.text))) return;
  // Two devices that have both opened a session agree on one of them.
  const pending = held?.x3dhInit;
  if (pending && opened.opening.aliceEKB64 > pending.aliceEKB64) return;
  await saveSelfRatchet(identity.orvelId, opened.session);
  await spend(opened.opening);
  await spend(pending);
}

/** Or a relay could bring back what was deleted, by repeating what began in that session. */
async function spendOpening(
  opening: X3dhInit | undefined,
  { orvelId }: Identity,
  envelopeId: string,
): Promise<void> {
  if (!opening) return;
  await saveReceipt({ senderId: orvelId, envelopeId, usedOpening: opening });
}

interface Read {
  text: string;
  session: RatchetSession;
}

function read(session: RatchetSession, { ratchet }: InnerMessage): Read | null {
  const text = decryptWithRatchet(session, ratchet);
  return text === null ? null : { text, session };
}

/** Copies that came while this device was off are lost, however many. */
function readInHeld(held: RatchetSession, inner: InnerMessage): Read | null {
  const { x3dhInit: _, ...session } = cloneState(held); // answered by this very copy
  try {
    return read(session, inner);
  } catch {
    return null;
  }
}

async function readOpening(
  held: RatchetSession | null,
  inner: InnerMessage,
  identity: Identity,
): Promise<(Read & { opening: X3dhInit }) | null> {
  const { x3dh, ratchet } = inner;
  // A relay may send our own copy back.
  if (!x3dh || x3dh.aliceEKB64 === held?.x3dhInit?.aliceEKB64) return null;
  const { orvelId, publicKeyB64, secretKey } = identity;
  if (await isOpeningUsed(orvelId, x3dh)) return null;
  const answer = await answerOpening(identity, publicKeyB64, x3dh, ratchet.ratchetKeyB64, (begun) =>
    read(begun, inner),
  );
  if (answer && x3dh.opkId !== null) {
    await deleteOpkSecret(x3dh.opkId);
    await forgetMirroredOpk(secretKey.slot, x3dh.opkId);
  }
  return answer && { ...answer.result, opening: x3dh };
}

function parseCopy(text: string): Omit<SelfCopyPayload, "type" | "selfCopy"> | null {
  const copy = parseRecord(text);
  if (copy?.type !== "self_copy") return null;
  const { msgId, chatId, inner, sentAt } = copy;
  if (!isText(msgId) || !isText(chatId) || !isText(inner) || !msgId || !chatId || !inner) {
    return null;
  }
  return { msgId, chatId, inner, sentAt: isNumber(sentAt) ? sentAt : Date.now() };
}

/** False for a message that this device has already, and so may have sent itself. */
async function showCopy(text: string): Promise<boolean> {
  const checkProfile = guardProfile();
  const copy = parseCopy(text);
  if (!copy) return true;
  const { msgId, chatId, inner, sentAt } = copy;
  if (await getMessage(msgId)) return false;
  const { type, text: body, replyToId, expiresAt } = parseRecord(inner) ?? {};
  if (isText(type) && NO_SELF_COPY_TYPES.has(type)) return true;
  const resolved = await resolveReceivedText(isText(body) ? body : inner, randomUuid());
  checkProfile();
  await useMessages.getState().append({
    id: msgId,
    chatId,
    direction: "out",
    createdAt: sentAt,
    replyToId: isText(replyToId) ? replyToId : null,
    expiresAt: isNumber(expiresAt) ? expiresAt : null,
    ...resolved,
    type: resolved.type ?? (isText(type) ? type : "text"),
  });
  fetchInBackground(chatId, blobsOf(resolved));
  return true;
}
