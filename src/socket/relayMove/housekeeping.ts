import { deleteAccountOnRelay } from "@/api/accountDeletion";
import { ApiError, lookupIdentity } from "@/api/identityDirectory";
import type { Identity } from "@/crypto/identity";
import { perProfile } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import {
  baseUrlOf,
  changeHomeRelay,
  getHomeRelaySetting,
  type LeftRelay,
  leftRelays,
} from "@/net/homeRelay";
import { epochFor } from "@/net/mailboxId";
import { sameRelay } from "@/net/relay";
import { relayNow } from "@/net/relayClock";
import { isOnionUrl } from "@/net/relayFetch";
import { namedTimers } from "@/platform/time/namedTimers";
import { isDuress } from "@/store/shownData";
import type { WireEnvelope } from "@/types/wire";
import { DAY_MS } from "@/utils/durations";
import { hasMailWaiting, registerAgain } from "../connection/relayEvents";
import { emptyMailboxes } from "../mailbox/drain";
import { visitedUntil } from "../mailbox/visitedDays";
import { handleIncomingV2 } from "../receiving/intake";
import { getSocket, isConnected } from "../relaySocket";
import { emptyAccount, endVisits } from "./emptyAccount";

/** After a move to another relay: mail still arrives at the one that was left. */

const VISIT_INTERVAL_MS = 5 * 60_000;
/** For one whose time is over, and that may be gone for good. */
const MAX_VISIT_INTERVAL_MS = DAY_MS;
/** How long a relay could repeat the signed deletion elsewhere, and some time on top. */
const DELETION_ECHO_MS = 120_000;
/** Relays keep mail for a month. */
const MOST_DAYS = 30;
/** For a relay of which no visit is known. */
const FIRST_VISIT_DAYS = 8;

export type HousekeepingOutcome = "idle" | "drained" | "retired" | "retire_failed";

const timers = namedTimers<"visit" | "look home">();
const runs = perProfile(() => ({
  current: null as Promise<HousekeepingOutcome> | null,
  next: null as Promise<HousekeepingOutcome> | null,
  visitIntervalMs: VISIT_INTERVAL_MS,
}));

/**
 * To be called after each login. Empties the relays that the user has left, again every few minutes,
 * and deletes the account there when its time is over.
 */
export async function runMigrationHousekeeping(identity: Identity): Promise<HousekeepingOutcome> {
  const own = runs();
  const start = () => {
    const { slot } = identity.secretKey;
    own.current = runForProfile(slot, (check) => visitAll(identity, check)).finally(() => {
      own.current = null;
    });
    return own.current;
  };
  if (!own.current) return start();
  // It may still be about the home relay of before.
  own.next ??= own.current
    .catch(() => {})
    .then(() => {
      own.next = null;
      return start();
    });
  return own.next;
}

export function stopMigrationHousekeeping(): void {
  timers.clear();
  endVisits();
}

async function visitAll(
  identity: Identity,
  checkProfile: () => void,
): Promise<HousekeepingOutcome> {
  const relays = leftRelays(getHomeRelaySetting());
  if (relays.length === 0) return "idle";
  const outcomes = await Promise.all(relays.map((left) => visit(left, identity, checkProfile)));
  const own = runs();
  own.visitIntervalMs = outcomes.every((outcome) => outcome === "retire_failed")
    ? Math.min(2 * own.visitIntervalMs, MAX_VISIT_INTERVAL_MS)
    : VISIT_INTERVAL_MS;
  if (isConnected() && leftRelays(getHomeRelaySetting()).length > 0) {
    timers.setDate("visit", Date.now() + own.visitIntervalMs, () => {
      if (isConnected()) runMigrationHousekeeping(identity).catch(() => {}); // else the next login does
    });
  }
  return (["retire_failed", "drained"] as const).find((one) => outcomes.includes(one)) ?? "retired";
}

async function visit(
  left: LeftRelay,
  identity: Identity,
  checkProfile: () => void,
): Promise<HousekeepingOutcome> {
  const isOver = Date.now() >= left.until;
  const isEmpty = await takeMail(left, identity, checkProfile).catch(() => false);
  checkProfile();
  if (!isOver) return "drained";
  // It could repeat the signed deletion at the new home: nothing may be waiting there.
  if (!isEmpty || !isConnected() || hasMailWaiting() || isDuress()) return "retire_failed";
  const deletion = await deleteAccountOnRelay(identity, { relayBaseUrl: baseUrlOf(left.relay) });
  checkProfile(); // the next one may have left the same relay, and still get mail there
  const echoMs = Math.max(0, deletion.signedFor - relayNow()) + DELETION_ECHO_MS;
  timers.setDate("look home", Date.now() + echoMs, () => void lookHome(identity));
  if (!deletion.ok) return "retire_failed";
  await changeLeft(left, () => null);
  return "retired";
}

function daysToVisit({ emptiedDay }: LeftRelay, today: number): number[] {
  const last = emptiedDay ?? today - FIRST_VISIT_DAYS;
  const first = Math.max(Math.min(last, today - 1), today - MOST_DAYS);
  return Array.from({ length: today - first + 1 }, (_, i) => first + i);
}

/** True when nothing is left there. */
async function takeMail(
  left: LeftRelay,
  identity: Identity,
  checkProfile: () => void,
): Promise<boolean> {
  const baseUrl = baseUrlOf(left.relay);
  if (!isOnionUrl(baseUrl)) return true; // only an onion address can be visited
  const today = epochFor(relayNow());
  // By either clock: nobody looks there again, and the new relay may lie about the time.
  const days = new Set([today, epochFor(Date.now())].flatMap((day) => daysToVisit(left, day)));
  const handler = (envelope: WireEnvelope) => handleIncomingV2(envelope, identity);
  const [isAccountEmpty, areMailboxesEmpty] = await Promise.all([
    emptyAccount(baseUrl, identity),
    emptyMailboxes(handler, baseUrl, [...days]).then(
      (left) => left !== null,
      () => false,
    ),
  ]);
  checkProfile();
  const emptiedDay = visitedUntil(today);
  if (areMailboxesEmpty && emptiedDay !== null && left.emptiedDay !== emptiedDay) {
    await changeLeft(left, (one) => ({ ...one, emptiedDay }));
  }
  return isAccountEmpty && areMailboxesEmpty;
}

/** Null removes it. A move that was made meanwhile stays. */
const changeLeft = (
  { relay }: LeftRelay,
  change: (left: LeftRelay) => LeftRelay | null,
): Promise<void> =>
  changeHomeRelay(({ previous, older = [], ...home }) => {
    const next = (left: LeftRelay | null) =>
      left && sameRelay(left.relay, relay) ? change(left) : left;
    return {
      ...home,
      previous: next(previous),
      older: older.map(next).filter((left) => left !== null),
    };
  });

async function lookHome(identity: Identity): Promise<void> {
  try {
    await lookupIdentity(identity.orvelId);
  } catch (error) {
    const socket = getSocket();
    const isUnknown = error instanceof ApiError && error.status === 404;
    if (isUnknown && socket) await registerAgain(socket);
  }
}
