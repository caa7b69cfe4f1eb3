import { inOwnTime, relayNow } from "@/net/relayClock";
import type { ReceiveOutcome, WireEnvelope } from "@/types/wire";
import { DAY_MS } from "@/utils/durations";
import { isRecord, isText, wholeTime } from "@/utils/json";

export type EnvelopeHandler = (envelope: WireEnvelope) => Promise<ReceiveOutcome>;

const textOr = <T>(value: unknown, otherwise: T): string | T => (isText(value) ? value : otherwise);

/** A phone's clock may be that slow; the order of what the relay delivers counts all the same. */
const MAX_AHEAD_MS = 5 * 60_000;

/**
 * Never much later than now: the latest time decides which message is the newest and which session is
 * the current one, so a time in the future would hold on to both for good.
 */
const timeOf = (date: number | undefined): number | undefined =>
  date === undefined ? undefined : Math.min(inOwnTime(date), Date.now() + MAX_AHEAD_MS);

/** Either clock may have been set by hours, or be believed wrongly, until the message is stored. */
const relayTimeOf = (date: number | undefined): number | undefined =>
  date === undefined ? undefined : Math.min(date, Math.max(relayNow(), Date.now()) + DAY_MS);

/** What a relay delivers; null for anything without an id and a content. */
export function parseReceivedEnvelope(value: unknown): WireEnvelope | null {
  if (!isRecord(value)) return null;
  const { id, ciphertext, epk, from, senderPublicKeyB64, createdAt } = value;
  if (!isText(id) || !isText(ciphertext)) return null;
  const date = wholeTime(createdAt) ?? undefined; // without one it counts as sent now
  return {
    id,
    ciphertext,
    to: textOr(value.to, ""),
    nonce: textOr(value.nonce, ""),
    epk: textOr(epk, undefined),
    from: textOr(from, undefined),
    senderPublicKeyB64: textOr(senderPublicKeyB64, undefined),
    ...(value.selfCopy === true && { selfCopy: true }),
    createdAt: timeOf(date),
    sentAt: relayTimeOf(date),
  };
}
