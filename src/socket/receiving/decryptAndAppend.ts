import type { OpenedMessage } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { forgetMirroredOpk } from "@/crypto/prekeyMirror";
import { randomUuid } from "@/crypto/uuid";
import { guardProfile, saveReceipt } from "@/db/local";
import { runForProfile } from "@/runtime/profileWork";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { locks } from "@/utils/locks";
import { pause } from "@/utils/pause";
import { directJob } from "../outbox/jobs";
import { repeatMessages } from "../outbox/repeatMessages";
import { PROFILE_FOR_LATER } from "../profile/ownProfile";
import { type LockContext, withSessionLock } from "../sessions/lock";
import { noteOpeningRead, tryRecoverDesync } from "../sessions/recovery";
import { amInitiatorFor } from "../sessions/recoveryState";
import { applyPayload } from "./dispatch";
import { tryWaitingMessages, waitForEarlier } from "./farAhead";
import { keepSender } from "./introduction";
import { giveUpMissing, noteMissing } from "./missingMessages";
import { parseReceivedPayload, type ReceivedPayload } from "./payload";
import {
  type ReadMessage,
  type ReadOptions,
  type ReceivedEnvelope,
  readInSession,
  sentAtOf,
  unreadableName,
} from "./readInSession";
import { joinWaiting } from "./together";

export { useTyping } from "@/store/typing";
export { saveSessionState } from "../sessions";

/**
 * From an opened envelope to its effect: read in a session, applied, noted as handled. Killed
 * anywhere on the way, the envelope comes again, and what was done already is found done.
 */

/**
 * Not only for what is appended to a chat: votes, call signals and receipts go this way too. True when
 * the envelope was handled, and the relay may forget it.
 */
export async function decryptAndAppend(
  envelope: WireEnvelope,
  inner: OpenedMessage,
  contact: Contact,
  identity: Identity,
): Promise<boolean> {
  const senderId = contact.orvelId;
  if (inner.from !== senderId) return false;
  const checkProfile = guardProfile();
  const place = joinWaiting(locks.sessionWith(senderId), { envelope, inner, contact, identity });
  try {
    await pause(); // so that what came with it is here too
    checkProfile();
    const isHandled = await withSessionLock(
      senderId,
      async (context) =>
        (await place.readTogether()) ||
        decryptAndAppendLocked(envelope, inner, contact, identity, context),
    );
    if (isHandled) void tryWaitingMessages(senderId);
    return isHandled;
  } finally {
    place.leave();
  }
}

/** The caller holds the sender's lock. */
async function decryptAndAppendLocked(
  envelope: WireEnvelope,
  inner: OpenedMessage,
  contact: Contact,
  identity: Identity,
  context: LockContext,
  options?: ReadOptions,
): Promise<boolean> {
  const received = { envelope, inner, contact, identity };
  const reading = await readInSession(received, options);
  switch (reading.kind) {
    case "known":
      return true;
    case "read":
      if (options?.acceptLoss) giveUpMissing(contact.orvelId);
      return take(reading, received, context);
    case "too_far_ahead":
      waitForEarlier(contact.orvelId, envelope.id, {
        sentAt: sentAtOf(envelope),
        read: (acceptLoss) => readLater(received, acceptLoss),
      });
      return false;
    case "other_session":
      if (inner.tofuSigningKeyB64) return false; // written by anyone
      if (!(await tryRecoverDesync(contact, reading.current, identity, false, context))) {
        return false;
      }
      return noteUnreadable(received);
    case "spent":
      return noteUnreadable(received);
  }
}

async function take(
  { text, missing, isLate, opened, unheardSince, ...reading }: ReadMessage,
  message: ReceivedEnvelope,
  context: LockContext,
): Promise<boolean> {
  const { identity } = message;
  const payload = parseReceivedPayload(text);
  const writes = payload.type === "message";
  const isMember = payload.type === "group_msg";
  const isSigned = message.envelope.epk !== undefined;
  const facts = { writes, isMember, isLate, isSigned };
  if (unheardSince !== null) await repeatMessages(message.contact, identity, unheardSince);
  const contact = await keepSender(message, facts);
  if (contact.blocked) {
    await saveReceipt(reading.receipt); // blocked while it waited for its turn
    return true;
  }
  const received = { ...message, contact };
  const answer = directJob(randomUuid(), contact, PROFILE_FOR_LATER);
  const isReset = asksUsToReset(payload, received);
  const receipt = { ...reading.receipt, ...(opened && !isReset && { answer }) };
  if (isReset) await saveReceipt(receipt);
  else if (!(await applyPayload(payload, received, receipt, isLate))) return false;
  noteMissing(contact.orvelId, missing);
  const opkId = receipt.usedOpening?.opkId ?? null;
  if (opkId !== null) void forgetMirroredOpk(identity.secretKey.slot, opkId);
  if (opened) noteOpeningRead(contact.orvelId, identity, opened === "adopted");
  if (isReset) await tryRecoverDesync(contact, null, identity, true, context);
  return true;
}

/** Only the one who opens sessions anew does as it is asked. */
const asksUsToReset = (
  payload: ReceivedPayload,
  { identity, contact }: ReceivedEnvelope,
): boolean =>
  payload.type === "profile_update" &&
  payload.asksForReset &&
  amInitiatorFor(identity.orvelId, contact.orvelId);

const readLater = (
  { envelope, inner, contact, identity }: ReceivedEnvelope,
  acceptLoss: boolean,
): Promise<boolean> =>
  runForProfile(identity.secretKey.slot, () =>
    withSessionLock(contact.orvelId, (context) =>
      decryptAndAppendLocked(envelope, inner, contact, identity, context, { acceptLoss }),
    ),
  );

/** It needn't come again as it is. */
async function noteUnreadable({ envelope, contact }: ReceivedEnvelope): Promise<true> {
  await saveReceipt({ senderId: contact.orvelId, envelopeId: unreadableName(envelope) });
  return true;
}
