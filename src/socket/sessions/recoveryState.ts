import { perProfile } from "@/db/local";

/** Which peers' sessions are being repaired. Everything is lost with the process. */

const RECOVERY_WINDOW_MS = 90_000;

/** Epoch ms, by peer. */
const recoveryUntil = perProfile(() => new Map<string, number>());
const nudgeCount = perProfile(() => new Map<string, number>());

/**
 * The greater Orvel ID opens a broken session anew, and its opening wins when both write at once.
 */
export const amInitiatorFor = (ownId: string, peerId: string): boolean => ownId > peerId;

/** While it lasts, the one who doesn't initiate sends nothing: the peer's new opening is near. */
export const isInRecovery = (peerId: string): boolean =>
  (recoveryUntil().get(peerId) ?? 0) > Date.now();

export function enterRecovery(peerId: string): void {
  recoveryUntil().set(peerId, Date.now() + RECOVERY_WINDOW_MS);
}

export function leaveRecovery(peerId: string): void {
  recoveryUntil().delete(peerId);
}

export const nudgesSent = (peerId: string): number => nudgeCount().get(peerId) ?? 0;

export function countNudge(peerId: string): void {
  nudgeCount().set(peerId, nudgesSent(peerId) + 1);
}

export function forgetNudges(peerId?: string): void {
  if (peerId === undefined) nudgeCount().clear();
  else nudgeCount().delete(peerId);
}
