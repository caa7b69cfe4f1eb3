import { perProfile } from "@/db/local";

/** Who rings again at each refusal would cover the app, and with it the way to block them. */

const WITHIN_MS = 60_000;
const QUIET_MS = 5 * 60_000;

interface Refusal {
  /** Epoch ms. */
  at: number;
  /** Another one came shortly before. */
  isRepeated: boolean;
}

/** By contact: the latest one that the user has given by hand. */
const refusals = perProfile(() => new Map<string, Refusal>());

function hasRefused(contactId: string, withinMs: number): boolean {
  const last = refusals().get(contactId);
  return last !== undefined && Math.abs(Date.now() - last.at) < withinMs;
}

export const noteRefusal = (contactId: string): void =>
  void refusals().set(contactId, {
    at: Date.now(),
    isRepeated: hasRefused(contactId, WITHIN_MS),
  });

export const isQuiet = (contactId: string): boolean =>
  refusals().get(contactId)?.isRepeated === true && hasRefused(contactId, QUIET_MS);

/** The user calls them, and they may call back. */
export const forgetRefusals = (contactId: string): void => void refusals().delete(contactId);
