import { reviveRatchetState } from "@/crypto/ratchet";
import { guardProfile, loadPeerStateForAll } from "@/db/local";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { takeTurns } from "@/utils/takeTurns";
import { sessionText } from "../sessions";
import { bubbleOf, followUp } from "./bubbles";
import { showProfile } from "./dispatch";
import { keepSender } from "./introduction";
import { isMessageId, parseReceivedPayload } from "./payload";
import { type ReceivedEnvelope, readNext, sentAtOf, unreadableName } from "./readInSession";

/**
 * Texts of one sender that wait together: after a day without the app they come by the hundred. What
 * storing them costs, with the session after each, is then paid once for many.
 */

const MAX_TOGETHER = 100;
/** Some carry whole pictures, and all of them are in memory several times until they are stored. */
const ENOUGH_CHARS = 1_000_000;

interface Arrival {
  received: ReceivedEnvelope;
  isHandled: boolean;
  /** It was tried together with others, and something failed: now each shows whether it was to blame. */
  isAlone: boolean;
}

/** By the lock that they wait for, in their order. */
const waiting = new Map<string, Set<Arrival>>();

/** `lock`: the one under which the sender's messages are read. */
export function joinWaiting(lock: string, received: ReceivedEnvelope) {
  const arrival: Arrival = { received, isHandled: false, isAlone: false };
  const others = waiting.get(lock) ?? new Set();
  waiting.set(lock, others.add(arrival));
  return {
    /** Under the lock. True when this message is handled, be it with one before it. */
    async readTogether(): Promise<boolean> {
      if (!arrival.isHandled && !arrival.isAlone) await readFirstOf(others);
      return arrival.isHandled;
    },
    leave(): void {
      others.delete(arrival);
      if (others.size === 0) waiting.delete(lock);
    },
  };
}

async function readFirstOf(all: Iterable<Arrival>): Promise<void> {
  const arrivals: Arrival[] = [];
  for (const arrival of all) {
    if (arrivals.length === MAX_TOGETHER) break; // behind them may be thousands
    if (!arrival.isHandled && !arrival.isAlone) arrivals.push(arrival);
  }
  if (arrivals.length < 2) return;
  const checkProfile = guardProfile();
  try {
    const count = await storeTexts(
      arrivals.map(({ received }) => received),
      checkProfile,
    );
    for (const arrival of arrivals.slice(0, count)) arrival.isHandled = true;
  } catch {
    checkProfile();
    for (const arrival of arrivals) arrival.isAlone = true;
  }
}

/**
 * Gives how many of them are handled now. It ends before the first that isn't simply the next text in
 * the current session.
 */
async function storeTexts(
  all: readonly ReceivedEnvelope[],
  checkProfile: () => void,
): Promise<number> {
  const [first] = all;
  if (!first) return 0;
  const { contact, identity } = first;
  const senderId = contact.orvelId;
  const names = all.flatMap(({ envelope }) => [envelope.id, unreadableName(envelope)]);
  const { handled, current } = await loadPeerStateForAll(senderId, names);
  if (!current || current.readAt === null) return 0; // what the session's first message brings is more
  let session = reviveRatchetState(current.text, identity.secretKey.slot);
  let { readAt } = current;
  let count = 0;
  let chars = 0;
  const texts: Text[] = [];
  const letOthersGoOn = takeTurns();
  for (const received of all) {
    if (chars >= ENOUGH_CHARS) break;
    const { envelope, inner } = received;
    if (!handled.has(envelope.id) && !handled.has(unreadableName(envelope))) {
      const read = readNext(inner, session);
      const text = read && (await textOf(read.text, received));
      if (!text) break;
      session = read.session;
      readAt = Math.max(readAt, sentAtOf(envelope));
      texts.push(text);
      handled.add(envelope.id); // an unanswered one is sent again, in a new envelope
      chars += text.text.length;
      await letOthersGoOn();
      checkProfile();
    }
    count += 1;
  }
  const last = texts.at(-1);
  if (!last) return count;
  const messages = texts.map(({ message }) => message);
  await useMessages.getState().appendReceivedTogether(senderId, messages, {
    senderId,
    envelopeIds: messages.map(({ id }) => id),
    session: { text: sessionText(session), from: "current", becomesCurrent: true, readAt },
  });
  followUp(last.contact, texts);
  return count;
}

interface Text {
  /** As it came. */
  text: string;
  /** Under the id of its envelope. */
  message: Message;
  contact: Contact;
}

/** Null for anything but a text that can be stored as it is. */
async function textOf(plaintext: string, received: ReceivedEnvelope): Promise<Text | null> {
  const payload = parseReceivedPayload(plaintext);
  if (payload.type !== "message" || !isMessageId(received.envelope.id)) return null;
  const contact = await keepSender(received.inner, received.contact, {
    writes: true,
    isMember: false,
    isLate: false,
    isSigned: received.envelope.epk !== undefined,
  });
  if (contact.blocked) return null;
  const known = { ...received, contact };
  await showProfile(payload.profile, known, false);
  const message = await bubbleOf(payload, known);
  return message && { text: payload.text, message, contact };
}
