import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { guardProfile, type MessageWithJob } from "@/db/local";
import { inRelayTime } from "@/net/relayClock";
import { runForProfile } from "@/runtime/profileWork";
import { findContact, zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { isDuress } from "@/store/shownData";
import type { Message } from "@/types/message";
import type { WireEnvelope } from "@/types/wire";
import { toB64 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { directJob, sendNow, storeAndSend } from "./outbox";
import { avatarSentTo, ownAvatarFor } from "./profile/ownProfile";
import { getSocket } from "./relaySocket";
import {
  type AvatarFields,
  isSilentType,
  type MessagePayload,
  type PayloadType,
} from "./sending/payload";
import type { RelayHints } from "./sending/routes";
import { NO_SELF_COPY_TYPES, sendSelfCopy } from "./sending/selfCopies";

export { toDataUri } from "./profile/avatarData";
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
  /** Epoch ms. */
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

function expiryOf(message: OutgoingMessage, createdAt: number): number | null {
  const { type = "direct_msg", expiresAt, recipientOrvelId } = message;
  if (type !== "direct_msg" || expiresAt != null) return expiresAt ?? null;
  return useMessages.getState().expiryOfNew(recipientOrvelId, createdAt);
}

function bubbleOf(message: OutgoingMessage): Message {
  const createdAt = Date.now();
  return {
    id: message.messageId ?? randomUuid(),
    chatId: message.recipientOrvelId,
    direction: "out",
    body: message.plaintext,
    createdAt,
    replyToId: message.replyToId ?? null,
    type: message.type ?? "direct_msg",
    expiresAt: expiryOf(message, createdAt),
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
  { body, replyToId, expiresAt, chatId }: Message,
  isLasting: boolean,
): Promise<string> {
  const { displayName, avatarColor, profileStatus } = useIdentity.getState();
  const payload: MessagePayload = {
    type,
    text: body,
    senderName: displayName,
    senderColor: avatarColor,
    senderStatus: profileStatus,
    ...(await avatarOnce(chatId, isLasting)),
    ...(replyToId && { replyToId }),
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
  const { append, updateDelivery } = useMessages.getState();
  const { recipientOrvelId, messageId, skipLocalAppend } = message;
  const bubble = bubbleOf(message);
  if (!skipLocalAppend) return append({ ...bubble, deliveryStatus: "sent" });
  if (!messageId) return;
  await keepExpiry(bubble);
  await updateDelivery(recipientOrvelId, messageId, "sent");
}

/** The caller's own bubble disappears with the peer's. */
async function keepExpiry({ id, chatId, expiresAt }: Message): Promise<void> {
  if (expiresAt != null) await useMessages.getState().setExpiry(chatId, id, expiresAt);
}

export function copyToOwnDevices(identity: Identity, bubble: Message, payload: string): void {
  const { id, chatId, type, body, createdAt, expiresAt } = bubble;
  const socket = getSocket();
  if (!socket || NO_SELF_COPY_TYPES.has(type ?? "direct_msg")) return;
  void sendSelfCopy(socket, identity, chatId, id, payload, {
    viewOnce: type === "view_once" || body.startsWith("[viewonce"),
    ephemeralSeconds: expiresAt ? Math.round((expiresAt - createdAt) / 1000) : 0,
  });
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
    const { job, sending } = await inTurn(locks.sendingTo(recipientOrvelId), async () => {
      checkProfile();
      if (!isShown) await keepExpiry(bubble);
      const { job, hints } = await prepareMessage(message, bubble);
      if (isLasting(message)) {
        const store = isShown ? () => append(bubble, job).then(message.onStored) : undefined;
        return { job, sending: storeAndSend(job, identity, hints, store) };
      }
      if (isShown) await append(bubble);
      return { job, sending: sendNow(job, identity, hints).then(() => "sent" as const) };
    });
    const outcome = await sending;
    checkProfile();
    if (outcome === "sent") copyToOwnDevices(identity, bubble, job.payload);
  });
}
