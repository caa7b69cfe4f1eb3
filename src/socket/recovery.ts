import { encryptMessage } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { type RatchetSession, reviveRatchetState } from "@/crypto/ratchet";
import { randomUuid } from "@/crypto/uuid";
import { loadRatchetSession, setSessionAside } from "@/db/local";
import { hook } from "@/runtime/hook";
import { runForProfile } from "@/runtime/profileWork";
import { useIdentity } from "@/store/identity";
import type { Contact } from "@/types/contact";
import { fromB64 } from "@/utils/encoding";
import { later } from "@/utils/pause";
import {
  amInitiatorFor,
  countNudge,
  enterRecovery,
  forgetNudges,
  isInRecovery,
  leaveRecovery,
  nudgesSent,
} from "./recoveryState";
import { getSocket, isConnected } from "./relaySocket";
import { type LockContext, saveSessionState, withSessionLock } from "./sessions";

/**
 * How two peers whose sessions no longer match come back to one that works. One of them opens it
 * anew; the other one provokes that with a nudge, a message that the first can't read either.
 */

export const flushOutboxHook = hook<(identity: Identity) => Promise<void>>(async () => {});
export const sendProfileToHook = hook<
  (contact: Contact, identity: Identity, context?: LockContext) => Promise<void>
>(async () => {});

const DESYNC_MIN_SESSION_AGE_MS = 30_000;
const DESYNC_ATTEMPT_INTERVAL_MS = 60_000;
const NUDGES_BEFORE_RESET = 2;
const RECOVERY_FALLBACK_FLUSH_MS = 6000;
const PROFILE_DELAY_MS = 300;

/** Epoch ms, by peer; for the life of the process. */
const lastDesyncAttemptAt = new Map<string, number>();
/** By peer. */
const fallbackFlushes = new Map<string, ReturnType<typeof setTimeout>>();

/** Runs later, outside the lock that the caller holds, if the profile is still the same. */
const inBackground = ({ secretKey }: Identity, work: () => Promise<void>): void =>
  void runForProfile(secretKey.slot, work).catch(() => {});

/**
 * One step; false when it is too early for one. The caller holds the peer's lock. `force`: the peer
 * has asked for it.
 */
export async function tryRecoverDesync(
  contact: Contact,
  failed: Pick<RatchetSession, "createdAtMs">,
  identity: Identity,
  force = false,
  context?: LockContext,
): Promise<boolean> {
  const peerId = contact.orvelId;
  const now = Date.now();
  if (!force) {
    const isYoung = now - (failed.createdAtMs ?? 0) < DESYNC_MIN_SESSION_AGE_MS;
    const sinceLastMs = now - (lastDesyncAttemptAt.get(peerId) ?? 0);
    if (isYoung || sinceLastMs < DESYNC_ATTEMPT_INTERVAL_MS) return false;
  }
  lastDesyncAttemptAt.set(peerId, now);
  enterRecovery(peerId);
  if (amInitiatorFor(identity.orvelId, peerId)) {
    await withSessionLock(peerId, () => setSessionAside(peerId), context);
    openAnew(contact, identity);
  } else {
    const asksForReset = nudgesSent(peerId) >= NUDGES_BEFORE_RESET;
    const isSent = await sendNudgeOverExistingSession(contact, identity, asksForReset, context);
    if (isSent) countNudge(peerId);
  }
  return true;
}

/** The profile is the first message of the new session. */
function openAnew(contact: Contact, identity: Identity): void {
  const peerId = contact.orvelId;
  introduceOurselves(contact, identity);
  clearTimeout(fallbackFlushes.get(peerId));
  const flush = () => {
    fallbackFlushes.delete(peerId);
    if (!isInRecovery(peerId)) return;
    leaveRecovery(peerId);
    inBackground(identity, () => flushOutboxHook(identity));
  };
  fallbackFlushes.set(peerId, setTimeout(flush, RECOVERY_FALLBACK_FLUSH_MS));
}

/**
 * In the session as it is stored, and without its opening: the peer shall not answer it, but see
 * that the session is broken.
 */
export async function sendNudgeOverExistingSession(
  contact: Contact,
  identity: Identity,
  asksForReset = false,
  context?: LockContext,
): Promise<boolean> {
  if (!isConnected()) return false;
  const { displayName, avatarColor, profileStatus } = useIdentity.getState();
  const payload = {
    type: "profile_update",
    senderName: displayName,
    senderColor: avatarColor,
    senderStatus: profileStatus,
    ...(asksForReset && { sessionReset: true }),
  };
  const encrypt = async () => {
    const stored = await loadRatchetSession(contact.orvelId);
    if (!stored) return null;
    const { x3dhInit, ...session } = reviveRatchetState(stored, identity.secretKey.slot);
    const { envelope, newState } = encryptMessage(
      JSON.stringify(payload),
      identity.orvelId,
      fromB64(contact.publicKeyB64),
      identity.secretKey,
      session,
    );
    await saveSessionState(contact.orvelId, { ...newState, ...(x3dhInit && { x3dhInit }) });
    return envelope;
  };
  try {
    const envelope = await withSessionLock(contact.orvelId, encrypt, context);
    if (!envelope) return false;
    getSocket()?.emit("envelope", {
      id: randomUuid(),
      to: contact.orvelId,
      ciphertext: envelope.ciphertextB64,
      nonce: envelope.nonceB64,
      wakeHint: "silent",
    });
    return true;
  } catch {
    return false;
  }
}

/** In the current session, or in a new one. */
export const introduceOurselves = (contact: Contact, identity: Identity): void =>
  inBackground(identity, () => sendProfileToHook(contact, identity));

/**
 * The peer has opened a session. It learns who we are, and so which session we write in; what
 * waited for its opening goes out.
 */
export function noteOpeningRead(contact: Contact, identity: Identity, isAdopted: boolean): void {
  const peerId = contact.orvelId;
  if (isAdopted) {
    const wasInRecovery = isInRecovery(peerId);
    leaveRecovery(peerId);
    forgetNudges(peerId);
    if (wasInRecovery) later(0, () => inBackground(identity, () => flushOutboxHook(identity)));
  }
  later(PROFILE_DELAY_MS, () => introduceOurselves(contact, identity));
}

/** For a connection that ends. */
export function stopRecovery(): void {
  for (const timer of fallbackFlushes.values()) clearTimeout(timer);
  fallbackFlushes.clear();
  forgetNudges();
}
