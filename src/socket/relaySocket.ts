import type { TorSioSocket } from "@/net/torSocket";
import { interruptible } from "@/platform/time/interruption";
import { isRecord, isText } from "@/utils/json";

/**
 * The engine's one connection to the home relay, as everything that sends or listens on it sees it.
 * Only the client opens, closes and logs in.
 */
export type RelaySocket = Pick<
  TorSioSocket,
  "on" | "off" | "emit" | "timeout" | "connect" | "disconnect" | "connected" | "auth"
>;

export const ACK_TIMEOUT_MS = 10_000;

export interface RelayAnswer {
  ok: boolean;
  error?: string;
  [field: string]: unknown;
}

let current: RelaySocket | null = null;
let loggedIn = false;

export const getSocket = (): RelaySocket | null => current;

/** Connected and logged in: envelopes can be sent. */
export const isConnected = (): boolean => loggedIn;

export function setRelaySocket(socket: RelaySocket | null): void {
  current = socket;
}

const loginListeners = new Set<() => void>();

/** Each time that the relay has let the identity in, also on another socket. */
export function onLogin(listener: () => void): () => void {
  loginListeners.add(listener);
  return () => void loginListeners.delete(listener);
}

/** Costs no power, as a short pause in the background does. */
export const nextLogin = (): Promise<void> =>
  interruptible(
    () =>
      new Promise((resolve) => {
        const stopListening = onLogin(() => {
          stopListening();
          resolve();
        });
      }),
  );

export function setLoggedIn(value: boolean): void {
  loggedIn = value;
  if (value) for (const listener of [...loginListeners]) listener();
}

/** Null for what isn't an acknowledgement at all. */
export function parseRelayAnswer(answer: unknown): RelayAnswer | null {
  if (!isRecord(answer)) return null;
  const error = isText(answer.error) ? answer.error : undefined;
  return { ...answer, ok: answer.ok === true, error };
}

/** Sends an event and waits for the relay's acknowledgement; fails when none comes in time. */
export function requestRelay(
  event: string,
  payload: object,
  limitMs = ACK_TIMEOUT_MS,
): Promise<RelayAnswer> {
  const socket = current;
  if (!socket) return Promise.reject(new Error("socket_unavailable"));
  return new Promise((resolve, reject) => {
    socket.timeout(limitMs).emit(event, payload, (error, answer) => {
      if (error) reject(error);
      else resolve(parseRelayAnswer(answer) ?? { ok: false });
    });
  });
}
