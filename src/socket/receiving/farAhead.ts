import { guardProfile } from "@/db/local";
import { namedTimers } from "@/utils/namedTimers";

/**
 * Messages that came long before others of the same sender, for example from today's mailbox before
 * yesterday's. To read one at once would lose those in between, so it waits for them: it stays at
 * the relay, and is tried again here.
 */

const SILENCE_MS = 10_000;

interface WaitingMessage {
  sentAt: number;
  /** False when it is still too far ahead. With `acceptLoss` it no longer is. */
  read(acceptLoss: boolean): Promise<boolean>;
}

interface Queue {
  /** By envelope id. */
  messages: Map<string, WaitingMessage>;
  isRunning: boolean;
}

/** By sender. */
const queues = new Map<string, Queue>();
const silences = namedTimers<string>();

export function waitForEarlier(
  senderId: string,
  envelopeId: string,
  message: WaitingMessage,
): void {
  const queue = queues.get(senderId) ?? { messages: new Map(), isRunning: false };
  queues.set(senderId, queue);
  if (queue.messages.has(envelopeId)) return;
  const checkProfile = guardProfile();
  const read = async (acceptLoss: boolean) => {
    checkProfile();
    return message.read(acceptLoss);
  };
  queue.messages.set(envelopeId, { ...message, read });
  waitForSilence(senderId, queue);
}

/** To be called after each message of the sender that was read. */
export async function tryWaitingMessages(senderId: string): Promise<void> {
  const queue = queues.get(senderId);
  if (!queue) return;
  waitForSilence(senderId, queue);
  await readInOrder(senderId, queue, false);
}

const waitForSilence = (senderId: string, queue: Queue): void =>
  silences.set(senderId, SILENCE_MS, () => void readInOrder(senderId, queue, true));

async function readInOrder(senderId: string, queue: Queue, acceptLoss: boolean): Promise<void> {
  if (queue.isRunning) return waitForSilence(senderId, queue);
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
      silences.clear(senderId);
      queues.delete(senderId);
    }
  }
}
