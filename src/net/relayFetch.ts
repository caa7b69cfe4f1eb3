import { isLoopbackUrl } from "@/utils/loopback";
import { isTorAvailable, torHttpRequest } from "./tor";
import { startTorAndWait } from "./torOnTheWay";

interface RelayFetchOptions {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** Ends a direct request only. One over Tor has the limit of Tor's requests. */
  signal?: AbortSignal;
}

export interface RelayResponse {
  /** Status 200 to 299. */
  ok: boolean;
  status: number;
  statusText: string;
  /** Over Tor there are none. */
  headers: { get(name: string): string | null };
  json(): Promise<unknown>;
  text(): Promise<string>;
}

const ONION_URL = /^https?:\/\/[a-z2-7]{56}\.onion(:\d+)?(\/|$)/i;

export const isOnionUrl = (url: string): boolean => ONION_URL.test(url);

export const mustUseTor = (url: string): boolean => !isLoopbackUrl(url);

/**
 * To be called before a request that has a time limit of its own: it begins once Tor is on. False when
 * Tor gets no further.
 */
export async function awaitTorFor(url: string): Promise<boolean> {
  if (!mustUseTor(url)) return true;
  if (!isTorAvailable()) throw new Error("tor_unavailable");
  return startTorAndWait();
}

/** Like `fetch`, over Tor. Fails only when no answer came; any status is an answer. */
export async function relayFetch(
  url: string,
  options: RelayFetchOptions = {},
): Promise<RelayResponse> {
  if (!mustUseTor(url)) return fetch(url, options);
  await awaitTorFor(url);
  const answer = await torHttpRequest(url, options.method ?? "GET", options.body, options.headers);
  if (!answer) throw new Error("relay_unreachable");
  const { status, body } = answer;
  return {
    ok: status >= 200 && status < 300,
    status,
    statusText: String(status),
    headers: { get: () => null },
    json: async () => JSON.parse(body),
    text: async () => body,
  };
}
