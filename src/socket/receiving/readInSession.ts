import type { OpenedMessage } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { type RatchetSession, reviveRatchetState, type X3dhInit } from "@/crypto/ratchet";
import {
  isOpeningUsed,
  lastReadInFormerSessions,
  loadFormerSessions,
  loadPeerState,
  type ReadSession,
  type Receipt,
} from "@/db/local";
import { useSecurityDiagnostics } from "@/store/securityDiagnostics";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { sessionText } from "../sessions";
import { answerOpening } from "../sessions/openingKeys";
import { amInitiatorFor, isInRecovery } from "../sessions/recoveryState";
import { isFromBefore, type Place, placeSession } from "../sessions/rules";
import { type OpenedText, Trial } from "../sessions/trial";
import { roomForMissing } from "./missingMessages";

/** An envelope whose sender is known, and which has yet to be read in a session with it. */
export interface ReceivedEnvelope {
  envelope: WireEnvelope;
  inner: OpenedMessage;
  contact: Contact;
  identity: Identity;
}

export interface ReadMessage {
  text: string;
  /** To be saved once the text has had its effect. */
  receipt: Receipt;
  /** To be noted then as well. */
  missing: number;
  /** A later message of the peer has been read already. */
  isLate: boolean;
  /** Of a session that the peer has opened with this message; null for all others. */
  opened: Place | null;
  /**
   * The session takes the place of one in which the peer may not have read what we wrote since then
   * (by this phone's clock). Null when there is no such session.
   */
  unheardSince: number | null;
}

type Reading =
  | ({ kind: "read" } & ReadMessage)
  | { kind: "known" }
  /** It can never be read, and says nothing about the session. */
  | { kind: "spent" }
  /** Messages before it would be lost if it were read now. */
  | { kind: "too_far_ahead" }
  /** The peer writes in a session that isn't here. `current`: the one that is, if any. */
  | { kind: "other_session"; current: RatchetSession | null };

export interface ReadOptions {
  /** Reads a message however far ahead it is. */
  acceptLoss?: boolean;
}

/** When the relay got it, by this phone's clock. */
export const sentAtOf = ({ createdAt }: WireEnvelope): number => createdAt ?? Date.now();

/** The name of an envelope that can't be read. What it held may come again under the same id. */
export const unreadableName = ({ id, nonce }: WireEnvelope): string => `${id} ${nonce}`;

/** Reads a message in its session. Changes nothing. The caller holds the peer's lock. */
export async function readInSession(
  received: ReceivedEnvelope,
  { acceptLoss = false }: ReadOptions = {},
): Promise<Reading> {
  const { envelope, inner, contact, identity } = received;
  const stored = await loadPeerState(contact.orvelId, [envelope.id, unreadableName(envelope)]);
  if (stored.isHandled) return { kind: "known" };
  const trial = startTrial(inner, acceptLoss);
  if (!trial) return { kind: "spent" };

  const readAt = stored.current?.readAt ?? null;
  const current = stored.current
    ? reviveRatchetState(stored.current.text, identity.secretKey.slot)
    : null;
  const sentAt = sentAtOf(envelope);
  const found = await findSession(received, trial, current);
  if (!found) {
    if (trial.isTooFarAhead && !acceptLoss) return { kind: "too_far_ahead" };
    const isOld = current && isFromBefore(sentAt, { readAt, createdAt: current.createdAtMs ?? 0 });
    return trial.isSpent || isOld ? { kind: "spent" } : { kind: "other_session", current };
  }

  const { from, usedOpening, text, session, missing } = found;
  const competing = current && { isHeld: holdsOn(received, current), readAt };
  const place = placeSession(from === "current", competing, sentAt);
  return {
    kind: "read",
    text,
    missing,
    isLate: missing < 0 || (place === "aside" && readAt !== null && sentAt < readAt),
    opened: usedOpening ? place : null,
    unheardSince: await unheardSince(contact.orvelId, place, stored.current),
    receipt: {
      senderId: contact.orvelId,
      envelopeId: envelope.id,
      usedOpening,
      session: {
        text: sessionText(session),
        from,
        becomesCurrent: place !== "aside",
        readAt: sentAt,
      },
    },
  };
}

/** Reads the message that comes next in the session, and no other. Changes nothing. */
export function readNext(
  inner: OpenedMessage,
  session: RatchetSession,
): Pick<OpenedText, "text" | "session"> | null {
  const read = startTrial(inner, false)?.in(session);
  return read?.missing === 0 ? read : null;
}

/** Asked when a session gets its first message. */
async function unheardSince(
  peerId: string,
  place: Place,
  current: { readAt: number | null } | null,
): Promise<number | null> {
  if (place === "aside" || (place === "current" && current?.readAt !== null)) return null;
  const before = await lastReadInFormerSessions(peerId);
  if (place === "current" || !current) return before;
  return Math.max(before ?? 0, current.readAt ?? 0);
}

/** Null for a message whose parts aren't what they have to be. */
function startTrial(inner: OpenedMessage, acceptLoss: boolean): Trial | null {
  try {
    return new Trial(inner, acceptLoss ? Number.POSITIVE_INFINITY : roomForMissing(inner.from));
  } catch {
    return null;
  }
}

interface Found extends OpenedText {
  from: ReadSession["from"];
  usedOpening?: X3dhInit;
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
  if (!x3dh || trial.isSpent) return null;
  if (await isOpeningUsed(peerId, x3dh)) {
    trial.isSpent = true;
    return null;
  }
  const answer = await answerOpening(
    identity,
    contact.publicKeyB64,
    x3dh,
    ratchet.ratchetKeyB64,
    (begun) => trial.in(begun),
  );
  if (!answer) return null;
  if (answer.isDowngrade) void useSecurityDiagnostics.getState().recordPqDowngrade();
  return { ...answer.result, from: null, usedOpening: x3dh };
}

/** This side's own opening, made or about to be made, wins over the peer's. */
const holdsOn = (
  { contact, identity }: ReceivedEnvelope,
  current: RatchetSession | null,
): boolean =>
  amInitiatorFor(identity.orvelId, contact.orvelId) &&
  (current?.x3dhInit !== undefined || isInRecovery(contact.orvelId));
