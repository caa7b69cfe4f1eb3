import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { guardProfile, type MessageWithJob, previousText } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { inRelayTime } from "@/net/relayClock";
import { findContact, zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { isDuress } from "@/store/shownData";
import type { Message } from "@/types/message";
import type { WireEnvelope } from "@/types/wire";
import { toB64 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { copyToOwnDevices, directJob, sendNow, storeAndSend } from "./outbox";
import { avatarSentTo, ownAvatarFor } from "./profile/ownProfile";
import {
  type AvatarFields,
  isSilentType,
  isTextType,
  type MessagePayload,
  type PayloadType,
} from "./sending/payload";
import type { RelayHints } from "./sending/routes";

export { toDataUri } from "@/platform/files/avatarData";
export { avatarSentTo } from "./profile/ownProfile";
export { silentWakeHintFor } from "./sending/payload";
export { buildOutgoingEnvelope } from "./sending/routes";
export { notifyPreviewField } from "./sending/transmit";

/**
 * The road of a message to one peer: bubble, payload, outbox, session, relay. Self copies and
 * profiles stand below it; they import `./sending` and `./outbox`, and not this file.
 */

export interface OutgoingMessage {
  identity: Identity;
  recipientOrvelId: string;
  recipientPublicKey: Uint8Array;
  plaintext: string;
  /** "direct_msg" when missing. */
  type?: PayloadType;
  messageId?: string;
  /** Epoch ms. Without it a text has the time that its chat gives, from when it leaves. */
  expiresAt?: number | null;
  replyToId?: string;
  wakeHint?: WireEnvelope["wakeHint"];
  /** The caller shows the bubble, under `messageId`, or there is none. */
  skipLocalAppend?: boolean;
  /** Called once the bubble is stored, with what sends it: from then on it goes out by itself. */
  onStored?: () => void;
  /** Now or never: it doesn't go through the outbox. */
  transient?: boolean;
  ring?: WireEnvelope["ring"];
  /** Also when nobody has read it by the time that it expires. */
  isKeptByRelay?: boolean;
}

function bubbleOf(message: OutgoingMessage): Message {
  const { recipientOrvelId: chatId, type = "direct_msg", expiresAt = null } = message;
  const isText = type === "direct_msg";
  return {
    id: message.messageId ?? randomUuid(),
    chatId,
    direction: "out",
    body: message.plaintext,
    createdAt: Date.now(),
    replyToId: message.replyToId ?? null,
    type,
    expiresAt,
    lifetimeMs: isText ? useMessages.getState().lifetimeOfNew(chatId) : null,
    deliveryStatus: "pending",
  };
}

/** Once for each connection, and not with what may get lost. */
async function avatarOnce(recipientOrvelId: string, isLasting: boolean): Promise<AvatarFields> {
  const isSent = avatarSentTo().has(recipientOrvelId);
  if (isSent || !isLasting) return { senderImage: null };
  avatarSentTo().add(recipientOrvelId);
  return ownAvatarFor(await findContact(recipientOrvelId));
}

async function payloadOf(
  type: PayloadType,
  { id, body, replyToId, expiresAt, chatId }: Message,
  isLasting: boolean,
): Promise<string> {
  const after = isTextType(type) ? await previousText({ chatId, id }) : undefined;
  const { displayName, avatarColor, profileStatus } = useIdentity.getState();
  // Who is blocked still gets the calls and keys of groups that both are in.
  const isBlocked = (await findContact(chatId))?.blocked === true;
  const payload: MessagePayload = {
    type,
    text: body,
    senderName: isBlocked ? "" : displayName,
    senderColor: isBlocked ? "" : avatarColor,
    senderStatus: isBlocked ? undefined : profileStatus,
    ...(await avatarOnce(chatId, isLasting)),
    ...(replyToId && { replyToId }),
    after,
    expiresAt: expiresAt ? inRelayTime(expiresAt) : null, // may be soon, and clocks differ
  };
  return JSON.stringify(payload);
}

function hintsOf(message: OutgoingMessage, { createdAt, expiresAt }: Message): RelayHints {
  const lifetimeMs = message.isKeptByRelay ? 0 : (expiresAt ?? 0) - createdAt;
  const wakeHint = message.wakeHint ?? (isSilentType(message.type) ? "silent" : undefined);
  return {
    ...(lifetimeMs > 0 && { ephemeralTtl: lifetimeMs }),
    ...(wakeHint && { wakeHint }),
    ...(message.ring && { ring: message.ring }),
  };
}

/** Nobody outside learns of a decoy message; it looks like any other. */
async function pretendToSend(message: OutgoingMessage): Promise<void> {
  if (message.skipLocalAppend) return;
  await useMessages.getState().append(bubbleOf(message)).then(message.onStored);
}

/** What is stored before a message leaves, and what the relay is told besides. */
export interface PreparedMessage extends MessageWithJob {
  hints: RelayHints;
}

const isLasting = ({ transient, type }: OutgoingMessage): boolean =>
  !transient && type !== "typing";

export async function prepareMessage(
  message: OutgoingMessage,
  bubble = bubbleOf(message),
): Promise<PreparedMessage> {
  const { identity, recipientOrvelId: orvelId, recipientPublicKey, type = "direct_msg" } = message;
  const checkProfile = guardProfile(identity.secretKey.slot);
  const payload = await payloadOf(type, bubble, isLasting(message));
  checkProfile();
  const job = directJob(bubble.id, { orvelId, publicKeyB64: toB64(recipientPublicKey) }, payload);
  return { message: bubble, job, hints: hintsOf(message, bubble) };
}

/**
 * Completes when a relay has the message, or when it waits in the outbox. Fails with the reason
 * when the attempt does; what is queued still goes out later.
 */
export async function sendMessage(message: OutgoingMessage): Promise<void> {
  const { identity, recipientOrvelId } = message;
  if (isDuress()) return pretendToSend(message);
  if (zeroTrustBlocks(recipientOrvelId)) throw new Error("zero_trust_blocked");

  await runForProfile(identity.secretKey.slot, async (checkProfile) => {
    const bubble = bubbleOf(message);
    const isShown = !message.skipLocalAppend;
    const { append } = useMessages.getState();
    // Messages keep the order in which they were written, however long one takes to prepare.
    const { sending } = await inTurn(locks.sendingTo(recipientOrvelId), async () => {
      checkProfile();
      const { job, hints } = await prepareMessage(message, bubble);
      if (isLasting(message)) {
        let storing: Promise<void> | undefined;
        const store = () => {
          storing = append(bubble, job).then(message.onStored);
          return storing;
        };
        const sending = storeAndSend(job, identity, hints, isShown ? store : undefined);
        await storing?.catch(() => {}); // `sending` fails as well
        return { sending };
      }
      if (isShown) await append(bubble);
      const copy = () => copyToOwnDevices(identity, bubble, job.payload);
      return { sending: sendNow(job, identity, hints).then(copy) };
    });
    await sending;
  });
}
