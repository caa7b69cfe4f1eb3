import { perProfile } from "@/db/local";
import { DAY_MS } from "@/utils/durations";

/**
 * Messages to a group that isn't on this phone yet: the list of its members is still on its way. They
 * stay at the relay, and are read again as soon as the group is there.
 */

const MAX_WAITING = 200;
/** So that nobody takes the room of all others. What finds none comes again after a reconnect. */
const MAX_WAITING_OF_ONE = 40;
/** For a stranger's. The phone may have been off, and the list comes with the same mail. */
const STRANGER_WAITS_MS = 7 * DAY_MS;

type ReadAgain = () => Promise<unknown>;

interface WaitingMessage {
  groupId: string;
  senderId: string;
  envelopeId: string;
  read: ReadAgain;
}

/** By sender and envelope. */
const waiting = perProfile(() => new Map<string, WaitingMessage>());

/**
 * False for what shall not come again: read anew at every start, thousands of a stranger's would hold up
 * everybody else's.
 */
export function waitForGroup(message: WaitingMessage, sentAt: number, isStranger = false): boolean {
  const { senderId, envelopeId } = message;
  const name = `${senderId} ${envelopeId}`;
  const others = [...waiting()].filter(([other]) => other !== name);
  const ofSender = others.filter(([, one]) => one.senderId === senderId);
  const isTooMuch = ofSender.length >= MAX_WAITING_OF_ONE;
  if (isStranger && (isTooMuch || Date.now() - sentAt > STRANGER_WAITS_MS)) return false;
  if (others.length < MAX_WAITING && !isTooMuch) waiting().set(name, message);
  return true;
}

/** In the order in which they came. The caller doesn't wait for it. */
export async function readWaitingFor(groupId: string): Promise<void> {
  const messages = [...waiting()].filter(([, message]) => message.groupId === groupId);
  for (const [name] of messages) waiting().delete(name);
  for (const [, { read }] of messages) await read().catch(() => {});
}
