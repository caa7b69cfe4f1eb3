/*
 * Keeps one stream open over Tor to the home relay for today's mailbox, and calls the listener for
 * each message event. Every way to a new stream leads through renew: the start, the retry after a
 * failure, the rotation at the day's end and a change of the relay's time. A listener that is set
 * means a stream is wanted, so stopping clears it first, and what still runs checks it.
 */
import { MAILBOX_ENABLED } from "@/config";
import { namedTimers } from "@/platform/time/namedTimers";
import { fromB64, toB64Url } from "@/utils/encoding";
import { parseRecord } from "@/utils/json";
import { homeRelayOnionUrl } from "./homeRelay";
import { epochFor, getOwnCurrentMailbox, msUntilDayEnds } from "./mailboxId";
import { onRelayTimeChange, relayNow } from "./relayClock";
import { isTorAvailable, startTor, subscribeNtfyOverTor } from "./tor";

/** Tells at once that something arrived in today's mailbox, whatever the other connections do. */

const PORT = 8090;
const RETRY_MS = 30_000;
const ROTATION_DELAY_MS = 2000;
const MIN_ROTATION_MS = 5000;

/** Null while no subscription is wanted. */
let onMessage: (() => void) | null = null;
let endSubscription: (() => void) | null = null;
let isRenewing = false;
/** Whose mailbox it is about. */
let streamedDay = 0;
const timers = namedTimers<"retry" | "rotation">();

/**
 * The topic becomes part of a URL's path, where the + and / of plain base64 would get in the way.
 */
export const mailboxTopic = (mailboxIdB64: string): string => toB64Url(fromB64(mailboxIdB64));

/** A relay's stream lies on a port of its own, unless its address has a path. */
export function streamUrl(onionUrl: string, topic: string): string {
  const base = onionUrl.replace(/\/+$/, "");
  return `${base.replace(/^(http:\/\/[^/:]+)(:\d+)?$/, `$1:${PORT}`)}/${topic}/json`;
}

export function startMailboxPushSubscription(listener: () => void): void {
  if (!MAILBOX_ENABLED || !homeRelayOnionUrl() || !isTorAvailable()) return;
  onMessage = listener;
  void renew();
}

export function stopMailboxPushSubscription(): void {
  onMessage = null;
  timers.clear("retry", "rotation");
  close();
}

function close(): void {
  endSubscription?.();
  endSubscription = null;
}

async function renew(): Promise<void> {
  // A start during a renewal needs no second one: the running one reads onMessage after its waits.
  if (!onMessage || isRenewing) return;
  isRenewing = true;
  try {
    close();
    await startTor();
    const mailbox = await getOwnCurrentMailbox(relayNow());
    const onionUrl = homeRelayOnionUrl();
    // Stopping may have happened during the waits above; a stream opened now would have nobody to
    // close it.
    if (!onMessage || !onionUrl) return;
    const url = streamUrl(onionUrl, mailboxTopic(mailbox.mailboxIdB64));
    streamedDay = mailbox.epoch;
    endSubscription = subscribeNtfyOverTor(url, readLine, retryLater);
    const dayEndsMs = msUntilDayEnds(mailbox, relayNow()) + ROTATION_DELAY_MS;
    // The time left is counted by the relay's clock and added to the phone's, so an offset between
    // them doesn't matter. With 10 minutes left it rotates in 602 seconds; with the day already
    // over, in 5.
    const rotatesAt = Date.now() + Math.max(MIN_ROTATION_MS, dayEndsMs);
    timers.setDate("rotation", rotatesAt, () => void renew());
  } catch {
    retryLater();
  } finally {
    isRenewing = false;
  }
  // Has to follow the reset of isRenewing, or renew would return at once.
  renewForOtherDay(); // the relay may have told its time meanwhile
}

function renewForOtherDay(): void {
  if (endSubscription && streamedDay !== epochFor(relayNow())) void renew();
}
onRelayTimeChange(renewForOtherDay);

function readLine(line: string): void {
  if (parseRecord(line)?.event === "message") onMessage?.();
}

function retryLater(): void {
  // Several failures in a row share the one retry that is already set.
  if (!onMessage || timers.isSet("retry")) return;
  timers.setDate("retry", Date.now() + RETRY_MS, () => void renew());
}
