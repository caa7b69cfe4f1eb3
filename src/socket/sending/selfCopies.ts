import {
  type DeviceSync,
  encryptWithRatchet,
  envelopeForOwnDevices,
  type InnerMessage,
  openEnvelope,
} from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { carriesMessage } from "@/crypto/innerEnvelope";
import { forgetMirroredOpk } from "@/crypto/prekeyMirror";
import {
  initRatchet,
  type RatchetSession,
  reviveRatchetState,
  type X3dhInit,
} from "@/crypto/ratchet";
import { randomUuid } from "@/crypto/uuid";
import { vault } from "@/crypto/vault";
import { performX3DH } from "@/crypto/x3dh";
import {
  getMessage,
  guardProfile,
  isOpeningUsed,
  loadFormerSessions,
  saveReceipt,
  saveSpkSecret,
  slotItem,
} from "@/db/local";
import { inOwnTime } from "@/net/relayClock";
import { setIdItem } from "@/platform/secureStore/idItems";
import { useMessages } from "@/store/messages";
import type { WireEnvelope } from "@/types/wire";
import { fromB64 } from "@/utils/encoding";
import { isNumber, isText, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { blobsOf, resolveReceivedText } from "../receiving/text";
import { fetchInBackground } from "../receiving/unaskedMedia";
import { getSocket, type RelaySocket } from "../relaySocket";
import { isOutdated, sessionText, withSessionLock } from "../sessions";
import { answerOpening } from "../sessions/openingKeys";
import { fetchBundle } from "../sessions/preKeyBundle";
import { type OpenedText, Trial } from "../sessions/trial";
import { hasNoSelfCopy } from "./payload";

/**
 * What is written on one device shows on the user's others. Each of them writes in a session that it
 * has opened itself, from the identity to itself, and names the opening in every copy: so whichever
 * device comes later can still read it, and none is in the way of another's answer.
 */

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
async function initSelfSession(
  identity: Identity,
  socket: RelaySocket,
): Promise<RatchetSession & { x3dhInit: X3dhInit }> {
  if (getSocket() !== socket) throw new Error("socket_unavailable");
  const checkProfile = guardProfile();
  const { signedPreKey } = await fetchBundle(identity.orvelId, null);
  checkProfile();
  const { rootKey, myEphemeralPublicKeyB64: aliceEKB64 } = performX3DH(identity, {
    identityKeyB64: identity.publicKeyB64,
    signingPublicKeyB64: identity.signingPublicKeyB64,
    signedPreKey,
  });
  try {
    const x3dhInit = { aliceEKB64, spkId: signedPreKey.keyId, opkId: null };
    // Or a relay could bring back what was deleted here, by repeating our own copies.
    await saveReceipt({
      senderId: identity.orvelId,
      envelopeId: aliceEKB64,
      usedOpening: x3dhInit,
    });
    const peerKey = fromB64(signedPreKey.publicKeyB64);
    return { ...initRatchet(identity.secretKey.slot, rootKey, peerKey, true), x3dhInit };
  } finally {
    rootKey.fill(0);
  }
}

async function sessionForCopy(identity: Identity, socket: RelaySocket): Promise<RatchetSession> {
  const held = await getSelfRatchet(identity);
  // One without its opening comes from an earlier version.
  if (held?.x3dhInit && !isOutdated(held)) return held;
  try {
    return await initSelfSession(identity, socket);
  } catch (error) {
    if (held?.x3dhInit) return held;
    throw error;
  }
}

/**
 * For a device that is to be linked: with the signed prekey of which this gives the id, it reads
 * every copy from now on.
 */
export const renewSelfSession = (identity: Identity, socket: RelaySocket): Promise<number> =>
  withSessionLock(identity.orvelId, async () => {
    const session = await initSelfSession(identity, socket);
    await saveSelfRatchet(identity.orvelId, session);
    return session.x3dhInit.spkId;
  });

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
    await withSessionLock(identity.orvelId, async () => {
      if (inner.deviceSync) await keepPreKey(inner.deviceSync, identity);
      else if (carriesMessage(inner)) await takeCopy(inner, identity, id);
    });
  } catch {}
}

/** So that this device, too, can answer sessions opened with it. */
async function keepPreKey({ spkId, spkSecretB64 }: DeviceSync, identity: Identity): Promise<void> {
  const { key, stored } = vault.openStored(identity.secretKey.slot, "x25519prekey", spkSecretB64);
  vault.release(key);
  await saveSpkSecret(spkId, stored);
  // A device that is linked from now on has no older one to read this one's copies with.
  await ss.delete(sessionItem(identity));
}

async function takeCopy(
  inner: InnerMessage,
  identity: Identity,
  envelopeId: string,
): Promise<void> {
  const checkProfile = guardProfile();
  const read = await readCopy(inner, identity);
  checkProfile();
  if (!read) return;
  const { text, session, from, usedOpening } = read;
  await showCopy(text);
  checkProfile();
  await saveReceipt({
    senderId: identity.orvelId,
    envelopeId,
    usedOpening,
    session: { text: sessionText(session), from, becomesCurrent: false, readAt: Date.now() },
  });
  if (usedOpening && usedOpening.opkId !== null) {
    await forgetMirroredOpk(identity.secretKey.slot, usedOpening.opkId);
  }
}

interface ReadCopy extends OpenedText {
  /** Where the session was stored until now; null for a new one. */
  from: number | null;
  usedOpening?: X3dhInit;
}

/** Copies that came while this device was off are lost, however many. */
async function readCopy(inner: InnerMessage, identity: Identity): Promise<ReadCopy | null> {
  const { orvelId, publicKeyB64, secretKey } = identity;
  const { x3dh, ratchet } = inner;
  const trial = new Trial(inner, Number.POSITIVE_INFINITY);
  for (const { id, text } of await loadFormerSessions(orvelId)) {
    const read = trial.in(reviveRatchetState(text, secretKey.slot));
    if (read) return { ...read, from: id };
  }
  if (trial.isSpent) return null;
  if (!x3dh) {
    const own = await getSelfRatchet(identity);
    const answer = own && trial.in(own);
    return answer && { ...answer, from: null };
  }
  if (await isOpeningUsed(orvelId, x3dh)) return null;
  const answer = await answerOpening(identity, publicKeyB64, x3dh, ratchet.ratchetKeyB64, (begun) =>
    trial.in(begun),
  );
  return answer && { ...answer.result, from: null, usedOpening: x3dh };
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

async function showCopy(text: string): Promise<void> {
  const checkProfile = guardProfile();
  const copy = parseCopy(text);
  if (!copy) return;
  const { msgId, chatId, inner, sentAt } = copy;
  if (await getMessage(msgId)) return;
  const { type, text: body, replyToId, expiresAt } = parseRecord(inner) ?? {};
  if (hasNoSelfCopy(type)) return;
  const resolved = await resolveReceivedText(isText(body) ? body : inner, randomUuid());
  checkProfile();
  await useMessages.getState().append({
    id: msgId,
    chatId,
    direction: "out",
    createdAt: sentAt,
    replyToId: isText(replyToId) ? replyToId : null,
    expiresAt: isNumber(expiresAt) ? inOwnTime(expiresAt) : null,
    ...resolved,
    type: resolved.type ?? (isText(type) ? type : "text"),
  });
  fetchInBackground(chatId, blobsOf(resolved));
}
