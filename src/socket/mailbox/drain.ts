import { MAILBOX_ENABLED } from "@/config";
import { getActiveDbSlot } from "@/db/local";
import { homeRelayOnionUrl } from "@/net/homeRelay";
import {
  challengeNonce,
  epochFor,
  getOwnMailboxesForEpochs,
  MAILBOX_NONCE_BYTES,
  type Mailbox,
  mailboxAuthProof,
  mailboxClaim,
} from "@/net/mailboxId";
import { relayNow } from "@/net/relayClock";
import { isTorAvailable, torHttpRequest } from "@/net/tor";
import { startTorAndWait } from "@/net/torOnTheWay";
import { takeTurns } from "@/platform/time/takeTurns";
import type { WireEnvelope } from "@/types/wire";
import { toB64 } from "@/utils/encoding";
import { isRecord, parseJson } from "@/utils/json";
import { type EnvelopeHandler, parseReceivedEnvelope } from "../receiving/envelope";
import { isToldRootInUse } from "./toldRoot";

interface DrainOptions {
  /** Another relay than the home relay. */
  onionUrl?: string;
  /** Numbers of the days whose mailboxes to empty; today's when there are none. */
  epochs?: readonly number[];
}

const HEADERS = { "content-type": "application/json" };

/**
 * Envelopes handled by the last visit to a mailbox. The next one tells the relay to forget them, for
 * whichever profile it is: all of them share the mailboxes.
 */
const handled = new Map<string, EnvelopeName[]>();

type EnvelopeName = Pick<WireEnvelope, "id" | "nonce">;
const textOf = ({ id, nonce }: EnvelopeName): string => `${id} ${nonce}`;

const FORGOTTEN_CAP = 1000;
/** What the connection has told the relay to forget. */
const forgotten = new Set<string>();

/** No visit names it again: what it held may have come once more by then, under the same id. */
export function noteForgotten(envelope: EnvelopeName): void {
  forgotten.add(textOf(envelope));
  const [oldest = ""] = forgotten;
  if (forgotten.size > FORGOTTEN_CAP) forgotten.delete(oldest);
}

const isKept = (envelope: EnvelopeName): boolean => !forgotten.has(textOf(envelope));

/** By profile slot, for each drain reads what is for its own profile. */
const running = new Map<string, Promise<number>>();

/**
 * Empties mailboxes without a connection that stays. Gives the number of envelopes handled; a
 * failure leaves the others where they are.
 */
export function fetchMailboxOverTor(
  handler: EnvelopeHandler,
  options: DrainOptions = {},
): Promise<number> {
  if (options.onionUrl || options.epochs) return drain(handler, options);
  const slot = getActiveDbSlot();
  const run = running.get(slot) ?? drain(handler, options).finally(() => running.delete(slot));
  running.set(slot, run);
  return run;
}

/**
 * The relay hears at once of what it may forget: while it keeps something that couldn't be read, it may
 * not take the repeat of it. And a request can meet a circuit that has died while the phone slept.
 */
const MOST_VISITS_OF_DRAIN = 3;

async function drain(handler: EnvelopeHandler, options: DrainOptions): Promise<number> {
  const baseUrl = options.onionUrl ?? homeRelayOnionUrl();
  if (!baseUrl || !MAILBOX_ENABLED || !isTorAvailable()) return 0;
  try {
    const epochs = options.epochs ?? [epochFor(relayNow())];
    let count = 0;
    for (let i = 0; i < MOST_VISITS_OF_DRAIN; i++) {
      const { handled, hasToForget, isAnswered } = await visit(handler, baseUrl, epochs);
      count += handled;
      if (isAnswered && !hasToForget) break;
    }
    return count;
  } catch {
    return 0;
  }
}

/** More visits than any mailbox needs: a relay could send new mail for ever. */
const MOST_VISITS = 50;

/**
 * Takes what is there for this profile. What it can't read stays, and may be for another one, which has
 * the same mailboxes: gives how much that is, or null when some of its own may be left.
 */
export async function emptyMailboxes(
  handler: EnvelopeHandler,
  baseUrl: string,
  epochs: readonly number[],
): Promise<number | null> {
  for (let i = 0; i < MOST_VISITS; i++) {
    const { handled, left, isComplete } = await visit(handler, baseUrl, epochs);
    if (!isComplete) return null;
    if (handled === 0) return left;
  }
  return null;
}

interface Visit {
  handled: number;
  /** What this profile can't read. */
  left: number;
  /** The relay still keeps some of them. */
  hasToForget: boolean;
  /** By every mailbox. */
  isAnswered: boolean;
  /** It is, and nothing failed that may succeed later. */
  isComplete: boolean;
}

async function visit(
  handler: EnvelopeHandler,
  baseUrl: string,
  epochs: readonly number[],
): Promise<Visit> {
  if (!(await startTorAndWait())) throw new Error("no Tor");
  const mailboxes = await getOwnMailboxesForEpochs(epochs, await isToldRootInUse());
  const mail = await Promise.all(mailboxes.map((mailbox) => fetchMail(baseUrl, mailbox)));
  const isAnswered = mail.every(({ envelopes }) => envelopes !== null);
  const result = { handled: 0, left: 0, hasToForget: false, isAnswered, isComplete: isAnswered };
  const letOthersGoOn = takeTurns();
  for (const { key, envelopes } of mail) {
    const names: EnvelopeName[] = [];
    const take = async (envelope: WireEnvelope) => {
      const { id, nonce } = envelope;
      try {
        if ((await handler(envelope)) !== "retry") names.push({ id, nonce });
      } catch {
        result.isComplete = false;
      }
    };
    const taken: Promise<void>[] = [];
    for (const envelope of envelopes ?? []) {
      taken.push(take(envelope)); // not one after another: those of one sender are stored together
      await letOthersGoOn();
    }
    await Promise.all(taken);
    if (names.length > 0) handled.set(key, names);
    result.handled += names.length;
    result.left += taken.length - names.length;
    result.hasToForget ||= names.some(isKept);
  }
  return result;
}

interface Mail {
  /** Names relay and mailbox. */
  key: string;
  /** Null without an answer. */
  envelopes: WireEnvelope[] | null;
}

async function fetchMail(baseUrl: string, mailbox: Mailbox): Promise<Mail> {
  const key = `${baseUrl} ${mailbox.mailboxIdB64}`;
  const claim = mailboxClaim(mailbox);
  const nonce = challengeNonce(await post(`${baseUrl}/mailbox/challenge`, claim));
  if (nonce?.length !== MAILBOX_NONCE_BYTES) return { key, envelopes: null };

  // Only once, also without an answer: what the relay still has then comes again.
  const ackIds = handled
    .get(key)
    ?.filter(isKept)
    .map(({ id }) => id);
  handled.delete(key);
  const answer = await post(`${baseUrl}/mailbox/fetch`, {
    ...claim,
    nonce: toB64(nonce),
    sig: toB64(mailboxAuthProof(mailbox.signSecretKey, nonce)),
    ackIds,
  });
  if (answer === null) return { key, envelopes: null };
  const delivered = isRecord(answer) && Array.isArray(answer.envelopes) ? answer.envelopes : [];
  const envelopes = delivered.map(parseReceivedEnvelope).filter((envelope) => envelope !== null);
  return { key, envelopes };
}

/** The parsed body of status 200, undefined for one that isn't JSON; null when it failed. */
async function post(url: string, body: object): Promise<unknown> {
  const answer = await torHttpRequest(url, "POST", JSON.stringify(body), HEADERS);
  return answer?.status === 200 ? parseJson(answer.body) : null;
}
