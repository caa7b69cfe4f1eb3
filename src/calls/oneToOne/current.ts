import { runAt } from "@/platform/time/timers";
import { type CallStatus, useCall } from "@/store/call";
import { addRemoteIce } from "@/webrtc/callPeer";

/** What the current call needs beside what is shown of it. */

const keys = new Map<string, Uint8Array>();

export const keyOfCall = (callId: string): Uint8Array | undefined => keys.get(callId);
export const keepCallKey = (callId: string, key: Uint8Array): void => void keys.set(callId, key);

export function forgetCallKey(callId: string): void {
  keys.get(callId)?.fill(0);
  keys.delete(callId);
}

const MAX_ENDED = 64;
const ended = new Set<string>();
/** Anybody can fill it: what this phone knows itself stands apart. */
const overtaken = new Set<string>();

function addLatest(calls: Set<string>, callId: string): void {
  calls.add(callId);
  const [oldest] = calls;
  if (calls.size > MAX_ENDED && oldest) calls.delete(oldest);
}

/** An invite can come again, also after the call. */
export const hasEnded = (callId: string): boolean => ended.has(callId) || overtaken.has(callId);

export const noteEnded = (callId: string): void => addLatest(ended, callId);

/** Its end was heard of before its invite. */
export const noteOvertaken = (callId: string): void => addLatest(overtaken, callId);

let invitedTo: string | null = null;

/** The other phone may ring for it by now. */
export const noteInvited = (callId: string): void => {
  invitedTo = callId;
};
export const hasInvited = (callId: string | null): boolean => invitedTo === callId;

/** After every wait: the user may have hung up, and begun another call. */
export function isCurrentCall(callId: string): boolean {
  const { callId: current, status } = useCall.getState();
  return current === callId && status !== "ended";
}

let callOffTimer = () => {};

/** One at a time: what happens when the call doesn't get any further than `status`. */
export function limitStatus(status: CallStatus, limitMs: number, giveUp: () => void): void {
  callOffTimer();
  const { callId } = useCall.getState();
  callOffTimer = runAt(Date.now() + limitMs, () => {
    const now = useCall.getState();
    if (now.callId === callId && now.status === status) giveUp();
  });
}

export const endStatusLimit = (): void => callOffTimer();

/** Candidates wait until the peer knows what they belong to. */
let waiting: string[] = [];
let isReadyForIce = false;

export function forgetIce(): void {
  waiting = [];
  isReadyForIce = false;
}

export function takeIce(candidate: string): void {
  const { activePeer } = useCall.getState();
  if (activePeer && isReadyForIce) void addRemoteIce(activePeer.pc, candidate);
  else waiting.push(candidate);
}

/** Once the peer has the other one's description. */
export async function flushIce(): Promise<void> {
  isReadyForIce = true;
  const { activePeer } = useCall.getState();
  for (const candidate of waiting.splice(0)) {
    if (activePeer) await addRemoteIce(activePeer.pc, candidate);
  }
}
