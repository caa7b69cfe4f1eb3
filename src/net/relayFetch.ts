import { isLoopbackUrl } from "@/utils/loopback";
import { isTorAvailable, startTor, torHttpRequest } from "./tor";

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

/** Like `fetch`, over Tor. Fails only when no answer came; any status is an answer. */
export async function relayFetch(
  url: string,
  options: RelayFetchOptions = {},
): Promise<RelayResponse> {
  if (!mustUseTor(url)) return fetch(url, options);
  if (!isTorAvailable()) throw new Error("tor_unavailable");
  await startTor();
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
