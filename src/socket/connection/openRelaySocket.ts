import { io } from "socket.io-client";
import { SERVER_URL } from "@/config";
import { homeRelayOnionUrl } from "@/net/homeRelay";
import { isTorAvailable } from "@/net/tor";
import { IDENTITY_FORWARD_EVENTS, TorSioSocket } from "@/net/torSocket";
import { isLoopbackUrl } from "@/utils/loopback";
import type { RelaySocket } from "../relaySocket";

const ONION_URL = /^http:\/\/[a-z2-7]{56}\.onion(?=[:/]|$)/;

/** An onion address needs no TLS: Tor encrypts up to the relay. */
export function secureRelayUrl(url: string): string {
  if (isLoopbackUrl(url) || ONION_URL.test(url)) return url;
  const secure = url.replace(/^http:\/\//, "https://").replace(/^ws:\/\//, "wss://");
  if (/^(https|wss):\/\//.test(secure)) return secure;
  throw new Error("Corvane: Insecure connection protocol refused in production");
}

/**
 * To the home relay, which is dialled at once. Only a build whose relay has no onion address goes
 * there without Tor.
 */
export function openRelaySocket(auth: Record<string, unknown>): {
  socket: RelaySocket;
  overTor: boolean;
} {
  const onionUrl = homeRelayOnionUrl();
  if (onionUrl) {
    if (!isTorAvailable()) {
      throw new Error(
        "Corvane: the relay is reached only over the embedded Tor, which is unavailable",
      );
    }
    const url = secureRelayUrl(onionUrl);
    const socket = new TorSioSocket(url, auth, IDENTITY_FORWARD_EVENTS, "control");
    return { socket, overTor: true };
  }
  const socket = io(secureRelayUrl(SERVER_URL), {
    transports: ["websocket", "polling"],
    tryAllTransports: true,
    auth,
    reconnectionDelay: 1_000,
    reconnectionDelayMax: 8_000,
    timeout: 20_000,
  });
  return { socket: socket as unknown as RelaySocket, overTor: false };
}
