import type { InnerMessage } from "@/crypto/envelope";
import { parseRatchetHeader } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import {
  cloneState,
  isTooFarAhead,
  passedOver,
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

  constructor(
    { ratchet, from }: InnerMessage,
    private readonly options: ReadOptions,
  ) {
    this.header = parseRatchetHeader(ratchet);
    this.ciphertext = fromB64(ratchet.ciphertextB64);
    this.nonce = fromB64(ratchet.nonceB64);
    this.room = options.acceptLoss ? Number.POSITIVE_INFINITY : roomForMissing(from);
  }

  /** Null when the message can't be read in the session, which stays as it is. */
  in(stored: RatchetSession): OpenedText | null {
    const session = cloneState(stored);
    const { header, ciphertext, nonce, options } = this;
    try {
      const plaintext = ratchetDecrypt(session, header, ciphertext, nonce, options);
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
  header: RatchetHeader,
): number {
  const isSameChain = before.dhr && after.dhr && equalBytes(before.dhr, after.dhr);
  return isSameChain && before.Nr === after.Nr ? -1 : passedOver(before, after, header);
}

/** Null for a message whose parts aren't what they have to be. */
function startTrial(inner: InnerMessage, options: ReadOptions): Trial | null {
  try {
    return new Trial(inner, options);
  } catch {
    return null;
  }
}

/**
 * Finds the session that a message was written in: the current one, one before it, or the one that
 * the message opens. Changes nothing. The caller holds the peer's lock.
 */
export async function readInSession(
  { envelope, inner, contact, identity }: ReceivedEnvelope,
  options: ReadOptions = {},
): Promise<Reading> {
  const peerId = contact.orvelId;
  const { isHandled, current } = await loadPeerState(peerId, envelope.id);
  if (isHandled) return { kind: "known" };
  const trial = startTrial(inner, options);
  if (!trial) return { kind: "unreadable", verdict: "never", session: null };

  const { slot } = identity.secretKey;
  const sentAt = sentAtOf(envelope);
  const session = current && reviveRatchetState(current.text, slot);
  const isWaiting = session?.x3dhInit !== undefined || isInRecovery(peerId);
  const held = current && {
    readAt: current.readAt,
    isHeld: isWaiting && amInitiatorFor(identity.orvelId, peerId),
  };
  const readIn = (
    { session: advanced, text, missing }: OpenedText,
    from: ReadSession["from"],
    usedOpening?: Receipt["usedOpening"],
  ): Reading => {
    const place = placeSession(from === "current", held, sentAt);
    return {
      kind: "read",
      text,
      missing,
      opened: usedOpening ? place : null,
      receipt: {
        senderId: peerId,
        envelopeId: envelope.id,
        usedOpening,
        session: {
          text: sessionText(advanced),
          from,
          becomesCurrent: place !== "aside",
          readAt: sentAt,
        },
      },
    };
  };

  const inCurrent = session && trial.in(session);
  if (inCurrent) return readIn(inCurrent, "current");
  if (trial.isTooFarAhead) return { kind: "too_far_ahead" };
  for (const former of await loadFormerSessions(peerId)) {
    const found = trial.in(reviveRatchetState(former.text, slot));
    if (found) return readIn(found, former.id);
  }

  const { x3dh, ratchet } = inner;
  const isUsed = x3dh !== undefined && (await isOpeningUsed(peerId, x3dh.aliceEKB64));
  if (x3dh && !isUsed && !trial.isSpent) {
    const answer = await answerOpening(
      identity,
      contact.publicKeyB64,
      x3dh,
      ratchet.ratchetKeyB64,
      (begun) => trial.in(begun),
    );
    if (answer) {
      if (answer.isDowngrade) void useSecurityDiagnostics.getState().recordPqDowngrade();
      return readIn(answer.result, null, { key: x3dh.aliceEKB64, opkId: x3dh.opkId });
    }
  }
  if (trial.isTooFarAhead) return { kind: "too_far_ahead" };
  const verdict = judgeUnreadable({
    sentAt,
    opening: !x3dh ? "none" : isUsed ? "used" : "new",
    isSpent: trial.isSpent,
    current: session && { readAt: held?.readAt ?? null, createdAt: session.createdAtMs ?? 0 },
  });
  return { kind: "unreadable", verdict, session };
}
