import type { Identity } from "@/crypto/identity";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { withoutTrailingSlash } from "@/net/proofOfWork";
import { type RelayResponse, relayFetch } from "@/net/relayFetch";
import { isText, parseRecord } from "@/utils/json";
import { signRelayRequest } from "./registration";

export type AccountDeletion =
  | { ok: true; status: number }
  /** Without a status no answer came. */
  | { ok: false; status?: number; error: string };

const LIMIT_MS = 10_000;
const NOT_FOUND = 404;

/** An account that the relay doesn't know counts as deleted. Fails only when the key can't sign. */
export async function deleteAccountOnRelay(
  identity: Pick<Identity, "orvelId" | "signingSecretKey">,
  { relayBaseUrl = homeRelayBaseUrl() }: { relayBaseUrl?: string } = {},
): Promise<AccountDeletion> {
  const body = JSON.stringify(signRelayRequest(identity, "delete"));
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
    return { ok: false, error: `network error: ${message}` };
  }
  const { ok, status, statusText } = response;
  if (ok || status === NOT_FOUND) return { ok: true, status };
  const { error } = parseRecord(await response.text().catch(() => "")) ?? {};
  return {
    ok: false,
    status,
    error: isText(error) && error ? error : statusText || `HTTP ${status}`,
  };
}
