import { type InnerMessage, parseRatchetHeader } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import {
  cloneState,
  isTooFarAhead,
  type RatchetSession,
  ratchetDecrypt,
  reviveRatchetState,
} from "@/crypto/ratchet";
import type { RatchetHeader } from "@/crypto/ratchetCodec";
import { VaultKeyUnavailableError } from "@/crypto/vault";
import {
  isOpeningUsed,
  loadFormerSessions,
  loadPeerState,
  type ReadSession,
  type Receipt,
} from "@/db/local";
import { useSecurityDiagnostics } from "@/store/securityDiagnostics";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { equalBytes, fromB64, fromUtf8 } from "@/utils/encoding";
import { roomForMissing } from "./missingMessages";
import { answerOpening } from "./openingKeys";
import { amInitiatorFor, isInRecovery } from "./recoveryState";
import { judgeUnreadable, type Place, placeSession, type Verdict } from "./sessionRules";
import { sessionText } from "./sessions";

/** An envelope whose sender is known, and which has yet to be read in a session with it. */
export interface ReceivedEnvelope {
  envelope: WireEnvelope;
  inner: InnerMessage;
  contact: Contact;
  identity: Identity;
}

export type Reading =
  | {
      kind: "read";
      text: string;
      /** To be saved once the text has had its effect. */
      receipt: Receipt;
      /** To be noted then as well. */
      missing: number;
      /** Of a session that the peer has opened with this message; null for all others. */
      opened: Place | null;
    }
  | { kind: "known" }
  /** Messages before it would be lost if it were read now. */
  | { kind: "too_far_ahead" }
  | { kind: "unreadable"; verdict: Verdict; session: RatchetSession | null };

export interface ReadOptions {
  /** Reads a message however far ahead it is. */
  acceptLoss?: boolean;
}

/** The relay's time, as far as it is known. */
export const sentAtOf = ({ createdAt }: WireEnvelope): number => createdAt ?? Date.now();

interface OpenedText {
  text: string;
  session: RatchetSession;
  missing: number;
}

/** What trying a message in several sessions has shown. */
class Trial {
  isTooFarAhead = false;
  isSpent = false;
  private readonly header: RatchetHeader;
  private readonly ciphertext: Uint8Array;
  private readonly nonce: Uint8Array;
  private readonly room: number;

  constructor({ ratchet, from }: InnerMessage, { acceptLoss }: ReadOptions) {
    this.header = parseRatchetHeader(ratchet);
    this.ciphertext = fromB64(ratchet.ciphertextB64);
    this.nonce = fromB64(ratchet.nonceB64);
    this.room = acceptLoss ? Number.POSITIVE_INFINITY : roomForMissing(from);
  }

  /** Null when the message can't be read in the session, which stays as it is. */
  in(stored: RatchetSession): OpenedText | null {
    const session = cloneState(stored);
    const { header, ciphertext, nonce } = this;
    try {
      const plaintext = ratchetDecrypt(session, header, ciphertext, nonce);
      if (!plaintext) {
        const { dhr, Nr } = stored.info;
        this.isSpent ||= dhr !== undefined && equalBytes(dhr, header.ratchetKey) && header.n < Nr;
        return null;
      }
      const text = fromUtf8(plaintext);
      plaintext.fill(0);
      const missing = changeOfMissing(stored, session, header);
      if (missing <= this.room) {
        delete session.x3dhInit; // the peer has answered it
        return { session, text, missing };
      }
      this.isTooFarAhead = true;
    } catch (error) {
      if (error instanceof VaultKeyUnavailableError) throw error;
      if (isTooFarAhead(error)) this.isTooFarAhead = true;
    }
    return null;
  }
}

/** How many messages were passed over to read this one; -1 when it was one of those itself. */
function changeOfMissing(
  { info: before }: RatchetSession,
  { info: after }: RatchetSession,
  { pn }: RatchetHeader,
): number {
  const isSameChain = before.dhr && after.dhr && equalBytes(before.dhr, after.dhr);
  if (isSameChain) return after.Nr - before.Nr - 1;
  const leftInFormerChain = before.hasCKr ? Math.max(0, pn - before.Nr) : 0;
  return leftInFormerChain + after.Nr - 1;
}

/** Null for a message whose parts aren't what they have to be. */
function startTrial(inner: InnerMessage, options: ReadOptions): Trial | null {
  try {
    return new Trial(inner, options);
  } catch {
    return null;
  }
}

interface Found extends OpenedText {
  from: ReadSession["from"];
  usedOpening?: Receipt["usedOpening"];
}

/** The session that the message was written in: the current one, one before it, or a new one. */
async function findSession(
  { inner, contact, identity }: ReceivedEnvelope,
  trial: Trial,
  current: RatchetSession | null,
): Promise<Found | null> {
  const peerId = contact.orvelId;
  const inCurrent = current && trial.in(current);
  if (inCurrent) return { ...inCurrent, from: "current" };
  if (trial.isTooFarAhead) return null;
  for (const { id, text } of await loadFormerSessions(peerId)) {
    const inFormer = trial.in(reviveRatchetState(text, identity.secretKey.slot));
    if (inFormer) return { ...inFormer, from: id };
  }
  const { x3dh, ratchet } = inner;
  if (!x3dh || trial.isSpent || (await isOpeningUsed(peerId, x3dh.aliceEKB64))) return null;
  const answer = await answerOpening(
    identity,
    contact.publicKeyB64,
    x3dh,
    ratchet.ratchetKeyB64,
    (begun) => trial.in(begun),
  );
  if (!answer) return null;
  if (answer.isDowngrade) void useSecurityDiagnostics.getState().recordPqDowngrade();
  const usedOpening = { key: x3dh.aliceEKB64, opkId: x3dh.opkId };
  return { ...answer.result, from: null, usedOpening };
}

/** This side's own opening, made or about to be made, wins over the peer's. */
const holdsOn = (
  { contact, identity }: ReceivedEnvelope,
  current: RatchetSession | null,
): boolean =>
  amInitiatorFor(identity.orvelId, contact.orvelId) &&
  (current?.x3dhInit !== undefined || isInRecovery(contact.orvelId));

async function judge(
  { envelope, inner, contact }: ReceivedEnvelope,
  isSpent: boolean,
  current: RatchetSession | null,
  readAt: number | null,
): Promise<Verdict> {
  const { x3dh } = inner;
  const isUsed = x3dh !== undefined && (await isOpeningUsed(contact.orvelId, x3dh.aliceEKB64));
  return judgeUnreadable({
    sentAt: sentAtOf(envelope),
    opening: !x3dh ? "none" : isUsed ? "used" : "new",
    isSpent,
    current: current && { readAt, createdAt: current.createdAtMs ?? 0 },
  });
}

/** Reads a message in its session. Changes nothing. The caller holds the peer's lock. */
export async function readInSession(
  received: ReceivedEnvelope,
  options: ReadOptions = {},
): Promise<Reading> {
  const { envelope, inner, contact, identity } = received;
  const stored = await loadPeerState(contact.orvelId, envelope.id);
  if (stored.isHandled) return { kind: "known" };
  const trial = startTrial(inner, options);
  if (!trial) return { kind: "unreadable", verdict: "never", session: null };

  const readAt = stored.current?.readAt ?? null;
  const current = stored.current
    ? reviveRatchetState(stored.current.text, identity.secretKey.slot)
    : null;
  const found = await findSession(received, trial, current);
  if (!found) {
    if (trial.isTooFarAhead && !options.acceptLoss) return { kind: "too_far_ahead" };
    const verdict = await judge(received, trial.isSpent, current, readAt);
    return { kind: "unreadable", verdict, session: current };
  }

  const { from, usedOpening, text, missing } = found;
  const sentAt = sentAtOf(envelope);
  const competing = current && { isHeld: holdsOn(received, current), readAt };
  const place = placeSession(from === "current", competing, sentAt);
  return {
    kind: "read",
    text,
    missing,
    opened: usedOpening ? place : null,
    receipt: {
      senderId: contact.orvelId,
      envelopeId: envelope.id,
      usedOpening,
      session: {
        text: sessionText(found.session),
        from,
        becomesCurrent: place !== "aside",
        readAt: sentAt,
      },
    },
  };
}
