import { resetTorNetwork } from "@/net/tor";
import { namedTimers } from "@/platform/time/namedTimers";
import type { RelaySocket } from "../relaySocket";

/**
 * Brings the relay connection back. A lane dials again by itself, but it may be stuck on a circuit
 * that is dead: then a new lane helps, or a new network of circuits.
 */

const LOGIN_LIMIT_MS = 7_000;
const MAX_LOGIN_LIMIT_MS = 60_000;
const RECONNECT_MS = 3_000;
const MAX_RECONNECT_MS = 30_000;
/** From this attempt on the circuits are thought to be at fault. */
const RESET_FROM_ATTEMPT = 2;
const MIN_RESET_INTERVAL_MS = 60_000;

const timers = namedTimers<"login" | "reconnect">();
let attempts = 0;
let unansweredLogins = 0;
/** Epoch ms. */
let lastResetAt = 0;

/** Closes the connection, of which no listener hears, and dials anew. */
export function redial(socket: RelaySocket): void {
  socket.disconnect();
  socket.connect();
}

/**
 * To be called at every new connection: the relay should let us in before long. One that doesn't is
 * given more time each time, since it may be slow, or have no use for us.
 */
export function expectLogin(socket: RelaySocket): void {
  const limitMs = Math.min(MAX_LOGIN_LIMIT_MS, LOGIN_LIMIT_MS * 2 ** unansweredLogins);
  timers.setLimit("login", limitMs, () => {
    unansweredLogins += 1;
    redial(socket);
    expectLogin(socket); // the new connection may never come
  });
}

export function stopExpectingLogin(): void {
  timers.clear("login");
  unansweredLogins = 0;
}

/** `isBack` tells whether the connection has come back in the meantime. */
export function reconnectLater(socket: RelaySocket, isBack: () => boolean): void {
  if (timers.isSet("reconnect")) return;
  const delayMs = Math.min(MAX_RECONNECT_MS, RECONNECT_MS * 2 ** attempts);
  timers.set("reconnect", delayMs, () => {
    if (isBack()) return;
    attempts += 1;
    if (attempts >= RESET_FROM_ATTEMPT && Date.now() - lastResetAt >= MIN_RESET_INTERVAL_MS) {
      lastResetAt = Date.now();
      void resetTorNetwork();
    }
    redial(socket);
    reconnectLater(socket, isBack);
  });
}

/** The next loss starts with short delays again. */
export function stopReconnecting(): void {
  timers.clear("reconnect");
  attempts = 0;
}
