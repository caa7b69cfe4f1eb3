/**
 * Where a phone's own call screen, and push tokens that ring it, would be served. Android has neither:
 * calls ring through notifications, and nothing here is ever reached.
 */

const EARLY_DECLINE_MS = 120_000;
const EARLY_ANSWER_MS = 45_000;

const shown = new Set<string>();
/** By call: when it was chosen there, epoch ms. */
const earlyDeclines = new Map<string, number>();
const earlyAnswers = new Map<string, number>();

function takeEarly(table: Map<string, number>, callId: string, lifetimeMs: number): boolean {
  const key = callId.toLowerCase();
  const at = table.get(key);
  table.delete(key);
  return at !== undefined && Date.now() - at < lifetimeMs;
}

export const isCallKitAvailable = (): boolean => false;
export function displayIncomingCall(
  _callId: string,
  _callerId: string,
  _name: string,
  _isVideo: boolean,
): void {}
export const takeEarlyNativeDecline = (callId: string): boolean =>
  takeEarly(earlyDeclines, callId, EARLY_DECLINE_MS);
export const takeEarlyNativeAnswer = (callId: string): boolean =>
  takeEarly(earlyAnswers, callId, EARLY_ANSWER_MS);
export function answerNativeCall(_callId: string): void {}
export function reportCallConnected(_callId: string): void {}
export function setNativeMuted(_callId: string, _isMuted: boolean): void {}
export const endNativeCall = (callId: string): void => void shown.delete(callId);
export const hasNativeCall = (callId: string): boolean => shown.has(callId);

export const getVoipTokenForUnregister = async (): Promise<string | null> => null;
