import type { Identity } from "@/crypto/identity";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { withoutTrailingSlash } from "@/net/relay";
import { relayNow, toldRelayTime } from "@/net/relayClock";
import { type RelayResponse, relayFetch } from "@/net/relayFetch";
import { isText, parseRecord } from "@/utils/json";
import { signRelayRequest } from "./registration";

type Answer =
  | { ok: true; status: number }
  /** Without a status no answer came. */
  | { ok: false; status?: number; error: string };

/** `signedFor`: the relay time at which any relay would take the last request. */
export type AccountDeletion = Answer & { signedFor: number };

type Signer = Pick<Identity, "orvelId" | "signingSecretKey">;

const LIMIT_MS = 10_000;
const NOT_FOUND = 404;
/** What is signed for later can be kept, and repeated then where the account has moved to. */
const MAX_AHEAD_MS = 10 * 60_000;

/**
 * An account that the relay doesn't know counts as deleted. A relay whose clock is wrong is asked again by
 * its own time, which says nothing about that of others. Fails only when the key can't sign.
 */
export async function deleteAccountOnRelay(
  identity: Signer,
  { relayBaseUrl = homeRelayBaseUrl() }: { relayBaseUrl?: string } = {},
): Promise<AccountDeletion> {
  const now = relayNow();
  const { answer, relayTime } = await requestDeletion(identity, relayBaseUrl, now);
  if (relayTime === null || relayTime > now + MAX_AHEAD_MS) return { ...answer, signedFor: now };
  const second = await requestDeletion(identity, relayBaseUrl, relayTime);
  return { ...second.answer, signedFor: relayTime };
}

interface Outcome {
  answer: Answer;
  /** Told by a relay for which the request came at the wrong time. */
  relayTime: number | null;
}

async function requestDeletion(
  identity: Signer,
  relayBaseUrl: string,
  signedFor: number,
): Promise<Outcome> {
  const body = JSON.stringify(signRelayRequest(identity, "delete", signedFor));
  const path = `/identity/${encodeURIComponent(identity.orvelId)}`;
  let response: RelayResponse;
  try {
    response = await relayFetch(withoutTrailingSlash(relayBaseUrl) + path, {
      method: "DELETE",
      headers: { "Content-Type": "application/json", Accept: "application/json" },
      body,
      signal: AbortSignal.timeout(LIMIT_MS),
    });
  } catch (error) {
    const message = (error instanceof Error && error.message) || "unknown";
    return { answer: { ok: false, error: `network error: ${message}` }, relayTime: null };
  }
  const { ok, status, statusText } = response;
  if (ok || status === NOT_FOUND) return { answer: { ok: true, status }, relayTime: null };
  const text = await response.text().catch(() => "");
  const { error } = parseRecord(text) ?? {};
  const reason = isText(error) && error ? error : statusText || `HTTP ${status}`;
  return { answer: { ok: false, status, error: reason }, relayTime: toldRelayTime(text) };
}
