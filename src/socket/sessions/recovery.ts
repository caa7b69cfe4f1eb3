import type { Identity } from "@/crypto/identity";
import { type RatchetSession, reviveRatchetState } from "@/crypto/ratchet";
import { randomUuid } from "@/crypto/uuid";
import { loadRatchetSession, perProfile, setSessionAside } from "@/db/local";
import { hook } from "@/runtime/hook";
import { runForProfile } from "@/runtime/profileWork";
import { useIdentity } from "@/store/identity";
import type { Contact } from "@/types/contact";
import { fromB64 } from "@/utils/encoding";
import { namedTimers } from "@/utils/namedTimers";
import { later } from "@/utils/pause";
import { isConnected } from "../relaySocket";
import { buildOutgoingEnvelope, deliverEnvelope } from "../sending/routes";
import { encryptAndDeliver } from "../sending/transmit";
import { type LockContext, saveSessionState, withSessionLock } from "../sessions";
import {
  amInitiatorFor,
  countNudge,
  enterRecovery,
  forgetNudges,
  isInRecovery,
  leaveRecovery,
  nudgesSent,
} from "./recoveryState";

/**
 * How two peers whose sessions no longer match come back to one that works. One of them opens it
 * anew; the other one provokes that with a nudge, a message that the first can't read either, or
 * asks for it where no session is left to write in.
 */

export const flushOutboxHook = hook<(identity: Identity) => Promise<void>>(async () => {});
export const sendProfileToHook = hook<
  (contact: Contact, identity: Identity, context?: LockContext) => Promise<void>
>(async () => {});

const DESYNC_MIN_SESSION_AGE_MS = 30_000;
const DESYNC_ATTEMPT_INTERVAL_MS = 60_000;
const NUDGES_BEFORE_RESET = 2;
const RECOVERY_FALLBACK_FLUSH_MS = 6000;
const ANSWER_DELAY_MS = 300;
const SILENT = { wakeHint: "silent" } as const;

/** Epoch ms, by peer. */
const lastDesyncAttemptAt = perProfile(() => new Map<string, number>());
/** By peer. */
const fallbackFlushes = namedTimers<string>();

/** Runs later, outside the lock that the caller holds, if the profile is still the same. */
const inBackground = ({ secretKey }: Identity, work: () => Promise<unknown>): void =>
  void runForProfile(secretKey.slot, work).catch(() => {});

type FailedSession = Pick<RatchetSession, "createdAtMs">;

const isTooEarly = (peerId: string, failed: FailedSession | null, now: number): boolean =>
  now - (failed?.createdAtMs ?? 0) < DESYNC_MIN_SESSION_AGE_MS ||
  now - (lastDesyncAttemptAt().get(peerId) ?? 0) < DESYNC_ATTEMPT_INTERVAL_MS;

/**
 * One step; false when none could be taken now. The caller holds the peer's lock. `failed`: null
 * when there is no session, as after a restored backup. `force`: the peer has asked for it.
 */
export async function tryRecoverDesync(
  contact: Contact,
  failed: FailedSession | null,
  identity: Identity,
  force = false,
  context?: LockContext,
): Promise<boolean> {
  const peerId = contact.orvelId;
  const now = Date.now();
  if (!force && isTooEarly(peerId, failed, now)) return false;
  if (amInitiatorFor(identity.orvelId, peerId)) {
    await withSessionLock(peerId, () => setSessionAside(peerId), context);
    openAnew(contact, identity);
  } else if (!(await askForOpening(contact, failed, identity, context))) {
    return false;
  }
  lastDesyncAttemptAt().set(peerId, now);
  enterRecovery(peerId);
  return true;
}

/** The profile is the first message of the new session. */
function openAnew(contact: Contact, identity: Identity): void {
  const peerId = contact.orvelId;
  inBackground(identity, () => sendProfileToHook(contact, identity));
  const endRecovery = async () => {
    if (!isInRecovery(peerId)) return;
    leaveRecovery(peerId);
    await flushOutboxHook(identity);
  };
  fallbackFlushes.setLimit(peerId, RECOVERY_FALLBACK_FLUSH_MS, () =>
    inBackground(identity, endRecovery),
  );
}

/** False when the peer can't be told now: mail often comes before the relay has let us in. */
async function askForOpening(
  contact: Contact,
  failed: FailedSession | null,
  identity: Identity,
  context?: LockContext,
): Promise<boolean> {
  if (!isConnected()) return false;
  const { orvelId, publicKeyB64 } = contact;
  if (failed) {
    const asksForReset = nudgesSent(orvelId) >= NUDGES_BEFORE_RESET;
    const isSent = await sendNudgeOverExistingSession(contact, identity, asksForReset, context);
    if (isSent) countNudge(orvelId);
    return isSent;
  }
  const peer = { recipientOrvelId: orvelId, recipientPublicKeyB64: publicKeyB64 };
  const request = { id: randomUuid(), payload: nudge(true), hints: SILENT };
  inBackground(identity, () => encryptAndDeliver({ ...peer, ...request }, identity)); // in a new session
  return true;
}

function nudge(asksForReset: boolean): string {
  const { displayName, avatarColor, profileStatus } = useIdentity.getState();
  return JSON.stringify({
    type: "profile_update",
    senderName: displayName,
    senderColor: avatarColor,
    senderStatus: profileStatus,
    ...(asksForReset && { sessionReset: true }),
  });
}

/**
 * In the session as it is stored, and without its opening: the peer shall not answer it, but see
 * that the session is broken.
 */
async function sendNudgeOverExistingSession(
  contact: Contact,
  identity: Identity,
  asksForReset = false,
  context?: LockContext,
): Promise<boolean> {
  if (!isConnected()) return false;
  const peerId = contact.orvelId;
  const encrypt = async () => {
    const stored = await loadRatchetSession(peerId);
    if (!stored) return null;
    const { x3dhInit, ...session } = reviveRatchetState(stored, identity.secretKey.slot);
    const envelope = await buildOutgoingEnvelope(
      nudge(asksForReset),
      peerId,
      fromB64(contact.publicKeyB64),
      identity,
      session,
    );
    await saveSessionState(peerId, { ...envelope.newState, ...(x3dhInit && { x3dhInit }) });
    return envelope;
  };
  const envelope = await withSessionLock(peerId, encrypt, context).catch(() => null);
  if (!envelope) return false;
  // Not waited for: the caller may hold the peer's lock.
  inBackground(identity, () => deliverEnvelope(peerId, envelope, randomUuid(), SILENT));
  return true;
}

/**
 * The peer has opened a session. What waits for it goes out, and with it an answer that shows which
 * session we write in.
 */
export function noteOpeningRead(peerId: string, identity: Identity, isAdopted: boolean): void {
  const wasAwaited = isAdopted && isInRecovery(peerId);
  if (isAdopted) {
    leaveRecovery(peerId);
    forgetNudges(peerId);
  }
  later(wasAwaited ? 0 : ANSWER_DELAY_MS, () =>
    inBackground(identity, () => flushOutboxHook(identity)),
  );
}

/** For a connection that ends. */
export function stopRecovery(): void {
  fallbackFlushes.clear();
  forgetNudges();
}
