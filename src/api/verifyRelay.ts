/*
 * Asks a relay over Tor what it is and tells whether it can serve the user, giving either a
 * displayable description or one fault. The info answer is judged first and the health request is
 * sent only if that suffices. Exceptions on the way, bad JSON among them, end as "unreachable".
 */
import { type RelayRef, relayBaseUrl } from "@/net/relay";
import { relayFetch } from "@/net/relayFetch";
import { isTorAvailable } from "@/net/tor";
import { isDuressMode } from "@/runtime/profileGuard";
import { isRecord, isText } from "@/utils/json";
import { oneLine } from "@/utils/oneLine";

/** Whether an address is that of a relay on which the user could live. */

const REQUIRED_RELAY_FEATURES = ["mailbox", "prekeys"];

export interface RelayInfo {
  name?: string;
  version?: string;
  features: string[];
}

export type RelayFault = "tor_unavailable" | "unreachable" | "not_a_relay" | "missing_features";

export type RelayCheck = { ok: true; info: RelayInfo } | { ok: false; error: RelayFault };

/** All of it is shown in a few lines, and anybody can call their relay what they like. */
const MAX_TEXT_LENGTH = 64;
const MAX_SHOWN_FEATURES = 20;

/**
 * Cutting comes before joining the lines, so a huge text costs no more work than 64 characters.
 */
const shortened = (text: string): string => oneLine(text.slice(0, MAX_TEXT_LENGTH));
/**
 * A value that isn't text, or of which nothing remains, becomes undefined and counts as not given.
 */
const textOf = (value: unknown): string | undefined =>
  (isText(value) && shortened(value)) || undefined;

export async function verifyRelay({ onion }: RelayRef): Promise<RelayCheck> {
  const fail = (error: RelayFault): RelayCheck => ({ ok: false, error });
  if (!isTorAvailable()) return fail("tor_unavailable");
  // Under duress it looks like a relay that doesn't answer, and no request is sent.
  if (isDuressMode()) return fail("unreachable");
  const baseUrl = relayBaseUrl(onion);
  try {
    const answer = await relayFetch(`${baseUrl}/relay/info`);
    if (!answer.ok) return fail("not_a_relay");
    const info = await answer.json();
    if (!isRecord(info) || !Array.isArray(info.features)) return fail("not_a_relay");
    const features = info.features.filter(isText);
    // Looks through the full list: cutting it to 20 first could lose a required feature.
    if (!REQUIRED_RELAY_FEATURES.every((one) => features.includes(one))) {
      return fail("missing_features");
    }
    if (!(await relayFetch(`${baseUrl}/health`)).ok) return fail("unreachable");
    const shown = features.slice(0, MAX_SHOWN_FEATURES).map(shortened);
    const { name, version } = info;
    return { ok: true, info: { name: textOf(name), version: textOf(version), features: shown } };
  } catch {
    return fail("unreachable");
  }
}
