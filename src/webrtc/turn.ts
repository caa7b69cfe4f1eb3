import { signRelayRequest } from "@/api/registration";
import { TURN_SERVER_URL } from "@/config";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { confirmRelayTime, learnRelayTime } from "@/net/relayClock";
import { type RelayResponse, relayFetch } from "@/net/relayFetch";
import { withTimeLimit } from "@/platform/time/timeLimit";
import type { IceConfig, IceServer } from "@/platform/webrtc/types";
import { useIdentity } from "@/store/identity";
import { isText, parseRecord } from "@/utils/json";
import { sharedWork } from "@/utils/sharedWork";

/** Through which servers two phones may talk. A relay has one, and credentials that end by themselves. */

const CACHE_LIFETIME_MS = 50 * 60_000;
/** Requests over Tor have a longer one of their own. */
const REQUEST_LIMIT_MS = 3_000;

interface Known {
  config: IceConfig;
  /** Epoch ms. */
  expiresAt: number;
  /** The relay may have other ones by now. */
  isDoubtful: boolean;
}

/** By relay, Orvel ID and policy. */
const cache = new Map<string, Known>();
/** A group call begins many connections at once. */
const shareRequest = sharedWork<IceConfig>();

function stunServers(): IceServer[] {
  const [, server] = /^turns?:([^?]+)/.exec(TURN_SERVER_URL) ?? [];
  return server ? [{ urls: `stun:${server}` }] : [];
}

const withPolicy = (iceServers: IceServer[], relayOnly: boolean): IceConfig =>
  relayOnly ? { iceServers, iceTransportPolicy: "relay" } : { iceServers };

/** For whoever gets no credentials. */
export const rtcConfig = (relayOnly = true): IceConfig =>
  withPolicy(
    [...stunServers(), { urls: TURN_SERVER_URL, username: "", credential: "" }],
    relayOnly,
  );

const keyOf = (orvelId: string, relayOnly: boolean): string =>
  [homeRelayBaseUrl(), orvelId, relayOnly ? "relay" : "all"].join("|");

/** Never fails. The Orvel ID only names the entry that is kept. */
export async function fetchTurnConfig(orvelId: string, relayOnly = true): Promise<IceConfig> {
  const stored = cache.get(keyOf(orvelId, relayOnly));
  const known = stored && stored.expiresAt > Date.now() ? stored : null;
  if (known && !known.isDoubtful) return known.config;
  const request = () => requestConfig(orvelId, relayOnly);
  try {
    // Mostly the old ones still count: over a bad network, no call waits long for new ones.
    return await (known ? withTimeLimit(REQUEST_LIMIT_MS, "too slow", request) : request());
  } catch {
    return known?.config ?? rtcConfig(relayOnly);
  }
}

function requestConfig(orvelId: string, relayOnly: boolean): Promise<IceConfig> {
  const key = keyOf(orvelId, relayOnly);
  return shareRequest(key, async () => {
    const config = withPolicy(await requestServers(), relayOnly);
    cache.set(key, { config, expiresAt: Date.now() + CACHE_LIFETIME_MS, isDoubtful: false });
    return config;
  });
}

export const clearTurnCache = (): void => cache.clear();

/** A relay that has started anew knows none of its old credentials: no call would come about. */
export function doubtTurnConfig(): void {
  for (const known of cache.values()) known.isDoubtful = true;
}

/** After every login. Ends once the relay has answered. */
export async function renewTurnConfig(orvelId: string, relayOnly: boolean): Promise<void> {
  doubtTurnConfig();
  await requestConfig(orvelId, relayOnly);
}

async function requestServers(): Promise<IceServer[]> {
  let response = await requestCredentials();
  if (!response.ok && learnRelayTime(await response.text())) response = await requestCredentials();
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  confirmRelayTime();
  const { username, credential, password, urls } = parseRecord(await response.text()) ?? {};
  if (!isText(username)) throw new Error("no credentials");
  const given = [urls].flat().filter(isText);
  const server: IceServer = {
    urls: given.length > 0 ? given : [TURN_SERVER_URL],
    username,
    credential: [credential, password].find(isText) ?? "",
  };
  return given.some((url) => url.startsWith("stun:")) ? [server] : [...stunServers(), server];
}

function requestCredentials(): Promise<RelayResponse> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  const { sig, ts } = signRelayRequest(identity, "turn");
  const query = new URLSearchParams({ orvelId: identity.orvelId, sig, ts: String(ts) });
  return relayFetch(`${homeRelayBaseUrl()}/turn/credentials?${query}`, {
    signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
  });
}
