import { getActiveDbSlot, guardProfile } from "@/db/local";
import { namedTimers } from "@/platform/time/namedTimers";

/**
 * Messages that came long before others of the same sender, for example from today's mailbox before
 * yesterday's. To read one at once would lose those in between, so it waits for them: it stays at
 * the relay, and is tried again here.
 */

const SILENCE_MS = 10_000;
/** Of all senders, for they are in memory. Thousands of texts have less; more is sent only to fill it. */
const MAX_WAITING_CHARS = 60_000_000;

interface WaitingMessage {
  sentAt: number;
  /** Of its envelope. */
  chars: number;
  /** False when it is still too far ahead. With `acceptLoss` it no longer is. */
  read(acceptLoss: boolean): Promise<boolean>;
}

interface Queue {
  /** By envelope id. */
  messages: Map<string, WaitingMessage>;
  isRunning: boolean;
}

/** By profile and sender. */
const queues = new Map<string, Queue>();
const silences = namedTimers<string>();

const queueName = (senderId: string): string => `${getActiveDbSlot()} ${senderId}`;

export function waitForEarlier(
  senderId: string,
  envelopeId: string,
  message: WaitingMessage,
): void {
  const name = queueName(senderId);
  const queue = queues.get(name) ?? { messages: new Map(), isRunning: false };
  queues.set(name, queue);
  const isNew = !queue.messages.has(envelopeId);
  const checkProfile = guardProfile();
  const read = async (acceptLoss: boolean) => {
    checkProfile();
    return message.read(acceptLoss);
  };
  // A known one too: it can no longer be read when the profile was left meanwhile.
  queue.messages.set(envelopeId, { ...message, read });
  if (isNew) waitForSilence(name, queue);
  if (waitingChars() > MAX_WAITING_CHARS) void readInOrder(name, queue, true);
}

function waitingChars(): number {
  let sum = 0;
  for (const { messages } of queues.values())
    for (const { chars } of messages.values()) sum += chars;
  return sum;
}

/** To be called after each message of the sender that was read. */
export async function tryWaitingMessages(senderId: string): Promise<void> {
  const name = queueName(senderId);
  const queue = queues.get(name);
  if (!queue) return;
  waitForSilence(name, queue);
  await readInOrder(name, queue, false);
}

const waitForSilence = (name: string, queue: Queue): void =>
  silences.setLimit(name, SILENCE_MS, () => void readInOrder(name, queue, true));

async function readInOrder(name: string, queue: Queue, acceptLoss: boolean): Promise<void> {
  if (queue.isRunning) return waitForSilence(name, queue);
  queue.isRunning = true;
  try {
    const inOrder = [...queue.messages].sort(([, a], [, b]) => a.sentAt - b.sentAt);
    for (const [envelopeId, message] of inOrder) {
      const isRead = await message.read(acceptLoss).catch(() => false);
      if (!isRead && !acceptLoss) return;
      queue.messages.delete(envelopeId); // one that can't be read even now comes again from the relay
    }
  } finally {
    queue.isRunning = false;
    if (queue.messages.size === 0) {
      silences.clear(name);
      queues.delete(name);
    }
  }
}
