import type { OpenedMessage } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { forgetMirroredOpk } from "@/crypto/prekeyMirror";
import { guardProfile, type Receipt, saveReceipt } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { inOwnTime } from "@/net/relayClock";
import { pause } from "@/platform/time/pause";
import { takeTurns } from "@/platform/time/takeTurns";
import type { Contact } from "@/types/contact";
import type { ReceiveOutcome, WireEnvelope } from "@/types/wire";
import { locks } from "@/utils/locks";
import { armOutboxScheduler } from "../outbox/flush";
import { answerTo } from "../outbox/jobs";
import { repeatMessages, repeatMissing, repeatUnheard } from "../outbox/repeatMessages";
import { PROFILE_FOR_LATER } from "../profile/ownProfile";
import { withSessionLock } from "../sessions/lock";
import { amInitiatorFor } from "../sessions/rules";
import { askForRepeat, isRepeatExpected } from "./askForRepeat";
import { applyOfBlocked, applyPayload } from "./dispatch";
import { tryWaitingMessages, waitForEarlier } from "./farAhead";
import { keepIntroducedAddress, keepSender } from "./introduction";
import { giveUpMissing, noteMissing } from "./missingMessages";
import { afterRest, mustRest, noteOpening } from "./openings";
import { mayBeForAnybody, showOurselves } from "./passedOn";
import { parseReceivedPayload, type ReceivedPayload } from "./payload";
import {
  ownTimeOf,
  type ReadMessage,
  type ReadOptions,
  type ReceivedEnvelope,
  readInSession,
} from "./readInSession";
import { isKnownRubbish, judgeUnreadable } from "./rubbish";
import { askSoon, putOffAsking } from "./textGaps";
import { joinWaiting } from "./together";

export { useTyping } from "@/store/typing";
export { saveSessionState } from "../sessions";

/**
 * From an opened envelope to its effect: read in a session, applied, noted as handled. Killed
 * anywhere on the way, the envelope comes again, and what was done already is found done.
 */

/** For all senders: thousands of messages of one must not keep out what another one sends. */
const letOthersGoOn = takeTurns();

/**
 * Not only for what is appended to a chat: votes, call signals and receipts go this way too. "dropped":
 * it can't be read, and was asked for. The same one may come again, and has to be asked for again then.
 */
export async function decryptAndAppend(
  outer: WireEnvelope,
  inner: OpenedMessage,
  contact: Contact,
  identity: Identity,
): Promise<ReceiveOutcome> {
  const envelope = inner.id ? { ...outer, id: inner.id } : outer;
  const senderId = contact.orvelId;
  if (inner.from !== senderId) return judgeUnreadable(outer);
  const checkProfile = guardProfile();
  const place = joinWaiting(locks.sessionWith(senderId), { envelope, inner, contact, identity });
  const read = async (): Promise<ReceiveOutcome> => {
    await letOthersGoOn();
    checkProfile();
    return (await place.readTogether())
      ? "persisted"
      : decryptAndAppendLocked({ envelope, inner, contact, identity });
  };
  try {
    await pause(); // so that what came with it is here too
    checkProfile();
    let outcome = await withSessionLock(senderId, async () => (mustRest(senderId) ? null : read()));
    if (outcome === null) {
      place.letOthersPass();
      outcome = await afterRest(senderId, () => withSessionLock(senderId, read));
    }
    if (outcome !== "retry") void tryWaitingMessages(senderId);
    putOffAsking(senderId, identity);
    return outcome;
  } finally {
    place.leave();
  }
}

/** The caller holds the sender's lock. */
async function decryptAndAppendLocked(
  received: ReceivedEnvelope,
  options?: ReadOptions,
): Promise<ReceiveOutcome> {
  const { envelope, inner, contact } = received;
  const reading = await readInSession(received, options);
  switch (reading.kind) {
    case "known":
      return "persisted";
    case "read":
      if (options?.acceptLoss) giveUpMissing(contact.orvelId);
      return (await take(reading, received)) ? "persisted" : "retry";
    case "too_far_ahead":
      if (await isKnownRubbish(envelope)) {
        return decryptAndAppendLocked(received, { acceptLoss: true });
      }
      waitForEarlier(contact.orvelId, envelope.id, {
        sentAt: ownTimeOf(envelope),
        chars: envelope.ciphertext.length,
        read: (acceptLoss) => readLater(received, acceptLoss),
      });
      return "retry";
    case "lost":
      if (await mayBeForAnybody(received)) {
        await showOurselves(received);
        return "dropped";
      }
      if (inner.tofuSigningKeyB64) return judgeUnreadable(envelope); // written by anyone
      if (isRepeatExpected(received, reading.isFromBefore)) throw new Error("may come once more");
      if (!reading.isFromBefore) await keepIntroducedAddress(received);
      // Also somebody who is blocked: it may be a change of a group.
      await askForRepeat(received, reading.endsSession);
      return "dropped";
    case "of_no_use":
      return "persisted";
  }
}

async function take(
  { text, missing, isLate, opened, unheardSince, ...reading }: ReadMessage,
  message: ReceivedEnvelope,
): Promise<boolean> {
  const { identity } = message;
  const payload = parseReceivedPayload(text);
  const writes = payload.type === "message";
  const isMember = payload.type === "group_msg";
  const isSigned = message.envelope.epk !== undefined;
  const facts = { writes, isMember, isLate, isSigned };
  const since = Math.min(unheardSince ?? Number.POSITIVE_INFINITY, missedSinceOf(payload));
  const missedIn = payload.type === "profile_update" ? payload.request.missedIn : undefined;
  if (missedIn && unheardSince === null) await repeatMissing(message.contact, identity, missedIn);
  else if (Number.isFinite(since)) await repeatMessages(message.contact, identity, since);
  const contact = await keepSender(message, facts);
  const received = { ...message, contact };
  const endsSession = asksForOtherSession(payload, received);
  if (endsSession) await repeatUnheard(contact, identity);
  if (endsSession || Number.isFinite(since)) askSoon(contact.orvelId, identity);
  // Older apps, which don't tell what they miss, may ask in the very session that they can't read any more.
  const isReadByPeer = !isLate && (opened !== null || Number.isFinite(missedSinceOf(payload)));
  const isAnswered = endsSession || (opened && !contact.blocked);
  const answer = answerTo(contact, PROFILE_FOR_LATER);
  const receipt = {
    ...reading.receipt,
    ...(endsSession && sessionAfterEnd(reading.receipt, isReadByPeer)),
    ...(isAnswered && { answer }),
  };
  if (endsSession) await saveReceipt(receipt);
  else if (contact.blocked) await applyOfBlocked(payload, received, receipt);
  else if (!(await applyPayload(payload, received, receipt, isLate))) return false;
  noteMissing(contact.orvelId, missing);
  if (opened) noteOpening(contact.orvelId);
  const opkId = receipt.usedOpening?.opkId ?? null;
  if (opkId !== null) void forgetMirroredOpk(identity.secretKey.slot, opkId);
  if (receipt.answer) void armOutboxScheduler(identity);
  return true;
}

/** By this phone's clock. Infinite where nothing was missed, or an older app doesn't tell. */
const missedSinceOf = (payload: ReceivedPayload): number =>
  payload.type === "profile_update"
    ? inOwnTime(payload.request.missedSince ?? Number.POSITIVE_INFINITY)
    : Number.POSITIVE_INFINITY;

/** Only the one who holds on to its openings does as it is asked. */
const asksForOtherSession = (
  payload: ReceivedPayload,
  { identity, contact }: ReceivedEnvelope,
): boolean =>
  payload.type === "profile_update" &&
  payload.request.sessionReset === true &&
  amInitiatorFor(identity.orvelId, contact.orvelId);

/**
 * The peer surely reads the session that it asks in, unless that comes late: its phone may be lost since. A new
 * one of ours may be made for keys that it has lost, for a relay can go back to those.
 */
const sessionAfterEnd = (
  { session }: Receipt,
  isReadByPeer: boolean,
): Pick<Receipt, "session" | "endsSession"> =>
  session && isReadByPeer && session.from !== "current"
    ? { session: { ...session, becomesCurrent: true } }
    : { session, endsSession: true };

const readLater = (received: ReceivedEnvelope, acceptLoss: boolean): Promise<boolean> =>
  runForProfile(received.identity.secretKey.slot, () =>
    withSessionLock(received.contact.orvelId, async () => {
      const outcome = await decryptAndAppendLocked(received, { acceptLoss });
      if (outcome === "dropped") await judgeUnreadable(received.envelope); // the relay still has it
      return outcome !== "retry";
    }),
  );
