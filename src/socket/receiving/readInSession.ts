import type { OpenedMessage } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { type RatchetSession, reviveRatchetState, type X3dhInit } from "@/crypto/ratchet";
import {
  heardInFormerSessions,
  isOpeningUsed,
  loadFormerSessions,
  loadPeerState,
  loadWaitingAnswer,
  type ReadSession,
  type Receipt,
} from "@/db/local";
import { inRelayTime } from "@/net/relayClock";
import { useSecurityDiagnostics } from "@/store/securityDiagnostics";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { equalBytes } from "@/utils/encoding";
import { sessionText } from "../sessions";
import { answerOpening } from "../sessions/openingKeys";
import { amInitiatorFor, isFromBefore, type Place, placeSession } from "../sessions/rules";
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
  /** It can never be read, and nothing is lost with it. */
  | { kind: "of_no_use" }
  /** Messages before it would be lost if it were read now. */
  | { kind: "too_far_ahead" }
  /**
   * It can never be read, for the peer writes in a session that isn't here, or is further on here.
   * `endsSession`: the current one is of no use to the peer either. `isFromBefore` that: then the peer
   * has written it once more.
   */
  | { kind: "lost"; endsSession: boolean; isFromBefore: boolean };

export interface ReadOptions {
  /** Reads a message however far ahead it is. */
  acceptLoss?: boolean;
}

/** Requests for a repeat are as far apart, and each may open a session. */
const ANSWER_LIMIT_MS = 60_000;

/** Of the job that asks the peer to write once more what couldn't be read: one for all of it. */
export const repeatRequestId = (peerId: string): string => `ask ${peerId}`;

/** When the relay got it, by this phone's clock. */
export const ownTimeOf = ({ createdAt }: WireEnvelope): number => createdAt ?? Date.now();

/** The same by the relay's clock, which it may have told since the envelope came. */
export const relayTimeOf = (envelope: WireEnvelope): number =>
  envelope.sentAt ?? inRelayTime(ownTimeOf(envelope));

/**
 * Two names, for what an envelope held may come again under the same id, and a relay can give the
 * same message another one.
 */
export const namesOf = ({ envelope, inner }: ReceivedEnvelope): [id: string, nonce: string] => [
  envelope.id,
  inner.ratchet.nonceB64,
];

/** Reads a message in its session. Changes nothing. The caller holds the peer's lock. */
export async function readInSession(
  received: ReceivedEnvelope,
  { acceptLoss = false }: ReadOptions = {},
): Promise<Reading> {
  const { envelope, inner, contact, identity } = received;
  const stored = await loadPeerState(contact.orvelId, namesOf(received));
  if (stored.isHandled) return { kind: "known" };
  const trial = startTrial(inner, acceptLoss);
  if (!trial) return { kind: "of_no_use" };

  const readAt = stored.current?.readAt ?? null;
  const current = stored.current
    ? reviveRatchetState(stored.current.text, identity.secretKey.slot)
    : null;
  const ownTime = ownTimeOf(envelope);
  const found = await findSession(received, trial, current, readAt);
  if (!found) {
    if (trial.isTooFarAhead && !acceptLoss) return { kind: "too_far_ahead" };
    const createdAt = current?.createdAtMs ?? 0;
    const isOld = current && isFromBefore(ownTime, { readAt, createdAt });
    return {
      kind: "lost",
      endsSession: current !== null && !(current.x3dhInit && isAnswerable(createdAt, ownTime)),
      isFromBefore: Boolean(isOld && !trial.isSpentIn(current)),
    };
  }

  const { from, usedOpening, text, session, missing } = found;
  const competing = current && { isHeld: holdsOn(received, current), readAt };
  // The request for what was lost has to open a session, and the peer may write on in the old one.
  const isEnded =
    typeof from === "number" &&
    (current === null || (await loadWaitingAnswer(repeatRequestId(contact.orvelId))) !== null);
  const place = isEnded ? "aside" : placeSession(from === "current", competing, ownTime);
  const since = await unheardSince(contact.orvelId, place, stored.current);
  return {
    kind: "read",
    text,
    missing,
    isLate: missing < 0 || (place === "aside" && readAt !== null && ownTime < readAt),
    opened: usedOpening ? place : null,
    unheardSince: since,
    receipt: {
      senderId: contact.orvelId,
      envelopeId: envelope.id,
      nonce: inner.ratchet.nonceB64,
      usedOpening,
      session: {
        text: sessionText(session),
        from,
        becomesCurrent: place !== "aside",
        readAt: ownTime,
        heardAt:
          place === "current" && current && readAt !== null
            ? heardAfter(session, current, { readAt, heardAt: stored.current?.heardAt ?? 0 })
            : (since ?? 0),
      },
    },
  };
}

/**
 * An opening that the peer hasn't answered yet is as good as a new one. But who writes long after it in
 * another session may be unable to read it: it was made for a phone that is lost.
 */
const isAnswerable = (openedAt: number, sentAt: number): boolean =>
  sentAt - openedAt < ANSWER_LIMIT_MS;

/** Reads the message that comes next in the session, and no other. Changes nothing. */
export function readNext(
  inner: OpenedMessage,
  session: RatchetSession,
): Pick<OpenedText, "text" | "session"> | null {
  const read = startTrial(inner, false)?.in(session);
  return read?.missing === 0 && !read.isOfOtherCopy ? read : null;
}

/**
 * Until when the peer has surely read what we wrote, once a message has advanced the session. It writes
 * with a new key when it has read something since we got its last one.
 */
export const heardAfter = (
  { info: after }: RatchetSession,
  { info: before }: RatchetSession,
  { readAt, heardAt }: { readAt: number; heardAt: number },
): number => (before.dhr && after.dhr && equalBytes(before.dhr, after.dhr) ? heardAt : readAt);

/** Asked when a session gets its first message. */
async function unheardSince(
  peerId: string,
  place: Place,
  current: { readAt: number | null; heardAt: number } | null,
): Promise<number | null> {
  if (place === "aside" || (place === "current" && current?.readAt !== null)) return null;
  const before = await heardInFormerSessions(peerId);
  if (place === "current" || !current) return before;
  return Math.max(before ?? 0, current.heardAt);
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

/**
 * The session that the message was written in: the current one, one before it, or a new one. `readAt`: when
 * the latest message of the current one was sent.
 */
async function findSession(
  { envelope, inner, contact, identity }: ReceivedEnvelope,
  trial: Trial,
  current: RatchetSession | null,
  readAt: number | null,
): Promise<Found | null> {
  const peerId = contact.orvelId;
  const inCurrent = current && trial.in(current);
  // What the peer wrote before its storage was put back belongs to a session that it doesn't have any more.
  const isGivenUp = inCurrent?.isOfOtherCopy && readAt !== null && ownTimeOf(envelope) < readAt;
  if (inCurrent && !isGivenUp) return { ...inCurrent, from: "current" };
  if (trial.isOfTriedSession) return null;
  for (const { id, text } of await loadFormerSessions(peerId)) {
    const inFormer = trial.in(reviveRatchetState(text, identity.secretKey.slot));
    if (inFormer) return { ...inFormer, from: id };
  }
  if (inCurrent) return { ...inCurrent, from: null };

  const { x3dh, ratchet } = inner;
  if (!x3dh || trial.isSpent) return null;
  if (await isOpeningUsed(peerId, x3dh)) return null;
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

/** This side's own opening wins over the peer's. */
const holdsOn = (
  { contact, identity }: ReceivedEnvelope,
  current: RatchetSession | null,
): boolean => amInitiatorFor(identity.orvelId, contact.orvelId) && current?.x3dhInit !== undefined;
