import { perProfile } from "@/db/local";

/**
 * Messages to a group that isn't on this phone yet: the list of its members is still on its way. They
 * stay at the relay, and are read again as soon as the group is there.
 */

const MAX_WAITING = 200;

type ReadAgain = () => Promise<unknown>;

/** By group and envelope. */
const waiting = perProfile(() => new Map<string, { groupId: string; read: ReadAgain }>());

export function waitForGroup(groupId: string, envelopeId: string, read: ReadAgain): void {
  if (waiting().size < MAX_WAITING) waiting().set(`${groupId} ${envelopeId}`, { groupId, read });
}

/** In the order in which they came. The caller doesn't wait for it. */
export async function readWaitingFor(groupId: string): Promise<void> {
  const messages = [...waiting()].filter(([, message]) => message.groupId === groupId);
  for (const [name] of messages) waiting().delete(name);
  for (const [, { read }] of messages) await read().catch(() => {});
}
