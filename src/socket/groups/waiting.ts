import { perProfile } from "@/db/local";

/**
 * Messages to a group that isn't on this phone yet: the list of its members is still on its way. They
 * stay at the relay, and are read again as soon as the group is there.
 */

const MAX_WAITING = 200;
/** So that no stranger takes the room of all others. What finds none comes again after a reconnect. */
const MAX_WAITING_OF_ONE = 40;

type ReadAgain = () => Promise<unknown>;

interface WaitingMessage {
  groupId: string;
  senderId: string;
  envelopeId: string;
  read: ReadAgain;
}

/** By sender and envelope. */
const waiting = perProfile(() => new Map<string, WaitingMessage>());

export function waitForGroup(message: WaitingMessage): void {
  const { senderId, envelopeId } = message;
  const ofSender = [...waiting().values()].filter((one) => one.senderId === senderId);
  if (waiting().size >= MAX_WAITING || ofSender.length >= MAX_WAITING_OF_ONE) return;
  waiting().set(`${senderId} ${envelopeId}`, message);
}

/** In the order in which they came. The caller doesn't wait for it. */
export async function readWaitingFor(groupId: string): Promise<void> {
  const messages = [...waiting()].filter(([, message]) => message.groupId === groupId);
  for (const [name] of messages) waiting().delete(name);
  for (const [, { read }] of messages) await read().catch(() => {});
}
