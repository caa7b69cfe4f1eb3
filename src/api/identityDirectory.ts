import { foreignRelayHttp } from "@/net/foreignRelays";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { relayFetch } from "@/net/relayFetch";
import type { RelayRef } from "@/types/wire";
import { isRecord, isText, parseJson, parseRecord } from "@/utils/json";

/** A relay's refusal, with its HTTP status; 0 when no answer came. */
export class ApiError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
    this.name = "ApiError";
  }
}

/** What a relay tells about an Orvel ID. Nothing vouches for it but the relay. */
export interface IdentityRecord {
  publicKey: string;
  /** Absent or empty for identities from before signing keys. */
  signingPublicKey?: string;
}

const LOOKUP_LIMIT_MS = 10_000;

const pathOf = (orvelId: string): string => `/identity/${encodeURIComponent(orvelId)}`;

function recordOf(status: number, body: unknown): IdentityRecord {
  if (!isRecord(body) || !isText(body.publicKey)) {
    throw new ApiError(status, "malformed identity record");
  }
  const { publicKey, signingPublicKey } = body;
  return { publicKey, ...(isText(signingPublicKey) && { signingPublicKey }) };
}

/** From a relay where we have, or make, an account. */
export async function lookupIdentityOn(baseUrl: string, orvelId: string): Promise<IdentityRecord> {
  const response = await relayFetch(baseUrl + pathOf(orvelId), {
    headers: { "content-type": "application/json" },
    signal: AbortSignal.timeout(LOOKUP_LIMIT_MS),
  });
  if (response.ok) return recordOf(response.status, await response.json());
  const { error } = parseRecord(await response.text()) ?? {};
  throw new ApiError(response.status, String(error ?? response.statusText));
}

/** From the home relay. An `ApiError` with status 404 means that the Orvel ID isn't known there. */
export const lookupIdentity = (orvelId: string): Promise<IdentityRecord> =>
  lookupIdentityOn(homeRelayBaseUrl(), orvelId);

/** From a relay where a contact lives. */
export async function lookupIdentityAt(relay: RelayRef, orvelId: string): Promise<IdentityRecord> {
  const answer = await foreignRelayHttp(relay, pathOf(orvelId));
  if (!answer) throw new ApiError(0, "Network request failed");
  if (answer.status !== 200) throw new ApiError(answer.status, `HTTP ${answer.status}`);
  return recordOf(answer.status, parseJson(answer.body));
}
