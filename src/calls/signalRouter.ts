import { MAILBOX_ENABLED } from "@/config";
import { randomUuid } from "@/crypto/uuid";
import { guardProfile } from "@/db/local";
import { isForeign } from "@/net/homeRelay";
import { relayNow } from "@/net/relayClock";
import { pause } from "@/platform/time/pause";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { isConnected, nextLogin, type RelaySocket } from "@/socket/relaySocket";
import { type OutgoingMessage, sendMessage } from "@/socket/send";
import { awaitMailboxRoute, isMailboxOpen } from "@/socket/sending/routes";
import type { CallMedia } from "@/store/call";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { CALL_SIGNAL_EVENTS, type CallSignalEvent } from "@/types/callSignals";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { CAP_SEALED_CALLS, contactHasCap } from "@/utils/caps";
import { tryFromB64 } from "@/utils/encoding";
import { isRecord, isText, parseRecord } from "@/utils/json";
import { fetchTurnConfig } from "@/webrtc/turn";
import { hasEnded } from "./oneToOne/current";

export { CALL_SIGNAL_EVENTS, type CallSignalEvent };

/**
 * What calls tell other phones goes one of two ways. Plain, as an event that the relay passes on at
 * once: it then sees who calls whom. Or sealed, in a message like any other.
 */

export type CallSignal = Record<string, unknown>;

interface SignalItem {
  to: string;
  ciphertext: string;
  nonce: string;
}

/** The sender is known of sealed signals only. What it does must not wait for what it sends. */
export type CallSignalHandler = (signal: CallSignal, senderId?: string) => void | Promise<void>;

const CALL_SIGNAL_TTL_MS = 60_000;
/**
 * The relay forgets signals that nobody reads. So many in a row would cost the session with the
 * contact, and the texts that follow: now and then one has to stay.
 */
const LASTING_EVERY = 40;

const handlers = new Map<string, CallSignalHandler>();

export function onCallSignal(
  socket: RelaySocket,
  event: CallSignalEvent,
  handler: CallSignalHandler,
): void {
  handlers.set(event, handler);
  const take = async (signal: CallSignal) => {
    await pause(); // what it has woken comes first: an own call may be overdue, and in its way
    await handler(signal);
  };
  socket.on(event, (signal) => {
    if (isCallSignal(signal)) void take(signal).catch(() => {});
  });
}

const CALL_ID = /^[0-9a-fA-F-]{36}$/;
const isCallId = (value: unknown): value is string => isText(value) && CALL_ID.test(value);

/** What is remembered of calls goes by their IDs, and anybody can send one of any length. */
const isCallSignal = (value: unknown): value is CallSignal =>
  isRecord(value) && isCallId(value.callId);

export const clearCallSignalHandlers = (): void => handlers.clear();

const isCallSignalEvent = (value: unknown): value is CallSignalEvent =>
  CALL_SIGNAL_EVENTS.some((event) => event === value);

/** Ends when the signal has taken effect, unless it comes too late. Never fails. */
export async function dispatchSealedCallSignal(
  senderId: string,
  text: string,
  expiresAt: number | null,
): Promise<void> {
  const { event, msg } = parseRecord(text) ?? {};
  if (!isCallSignalEvent(event) || !isCallSignal(msg)) return;
  try {
    if (await isInTime(expiresAt)) await handlers.get(event)?.(msg, senderId);
  } catch {}
}

/** By the relay's time, which an app that is woken by a call may not have learnt yet. */
async function isInTime(expiresAt: number | null): Promise<boolean> {
  if (expiresAt === null) return true;
  const timeLeftMs = () => expiresAt - relayNow();
  if (timeLeftMs() <= 0 || timeLeftMs() > CALL_SIGNAL_TTL_MS) {
    const { identity } = useIdentity.getState();
    // A signed request that comes at the wrong time is told the right one.
    if (identity) await fetchTurnConfig(identity.orvelId, usePreferences.getState().hideCallIp);
  }
  return timeLeftMs() > 0;
}

const canBeSealed = (contact: Contact | undefined): boolean =>
  MAILBOX_ENABLED && contactHasCap(contact, CAP_SEALED_CALLS);

/** A connection that drops is mostly back soon, and a call can't wait much longer. */
const TRIED_FOR_MS = 30_000;
const TRY_AGAIN_MS = 1_000;
/** Each uses up a key of the session, and too many that get lost in a row would cost the session. */
const MAX_FAILURES = 5;
/** By recipient: tries in a row that have failed, though there was a connection. */
const failures = new Map<string, number>();

/** Fails when the signal hasn't left. */
type Attempt = () => Promise<void>;

/** Gives whether another try makes sense. */
async function hasToTryAgain(recipientId: string, attempt: Attempt): Promise<boolean> {
  if (!isConnected()) return true;
  try {
    await attempt();
    failures.delete(recipientId);
    return false;
  } catch {
    const count = (failures.get(recipientId) ?? 0) + 1;
    failures.set(recipientId, count);
    return count < MAX_FAILURES || !isConnected();
  }
}

/** By recipient: signals leave in the order in which they were given. */
const chains = new Map<string, Promise<void>>();

function afterEarlier(recipientId: string, attempt: Attempt): void {
  const madeAt = Date.now();
  const ageMs = () => Math.abs(Date.now() - madeAt);
  const checkProfile = guardProfile();
  const send = async () => {
    while (ageMs() < CALL_SIGNAL_TTL_MS) {
      checkProfile();
      if (!(await hasToTryAgain(recipientId, attempt))) return;
      if (isConnected()) await pause(TRY_AGAIN_MS);
      else await withTimeLimit(TRIED_FOR_MS - ageMs(), "offline", nextLogin);
      if (ageMs() >= TRIED_FOR_MS) return;
    }
  };
  const tail = (chains.get(recipientId) ?? Promise.resolve()).then(send).catch(() => {});
  chains.set(recipientId, tail);
  void tail.then(() => {
    if (chains.get(recipientId) === tail) chains.delete(recipientId);
  });
}

/** Ends once all signals that were given so far have left, or failed. */
export const signalsHaveLeft = (): Promise<unknown> => Promise.all(chains.values());

/** What has waited for so long that only the hang-up is of use: the other phone would ring once more. */
const isOutdated = (event: CallSignalEvent, { callId }: CallSignal): boolean =>
  event !== "call:hangup:v2" && isText(callId) && hasEnded(callId);

const hasToWait = (recipientId: string): boolean => !isConnected() || chains.has(recipientId);

/** Our own login follows the identity's. Without it, the relay learns who calls whom. */
const MAILBOX_PATIENCE_MS = 5_000;

async function hasOpenMailbox(recipientId: string): Promise<boolean> {
  try {
    await awaitMailboxRoute(recipientId, MAILBOX_PATIENCE_MS);
    return await isMailboxOpen(recipientId);
  } catch {
    return false;
  }
}

/** False when the signal can't reach the recipient at all. What fails later isn't told. */
export function routeCallSignal(
  socket: RelaySocket,
  event: CallSignalEvent,
  recipientId: string,
  signal: CallSignal,
  emit: () => void = () => socket.emit(event, { ...signal, to: recipientId }),
): boolean {
  const contact = useContacts.getState().get(recipientId);
  const isElsewhere = contact !== undefined && isForeign(contact);
  const publicKey = tryFromB64(contact?.publicKeyB64);
  const { identity } = useIdentity.getState();
  const sendPlain = async () => {
    if (isOutdated(event, signal)) return;
    if (!isConnected()) throw new Error("offline");
    emit();
  };
  if (!publicKey || !identity || !(isElsewhere || canBeSealed(contact))) {
    if (isElsewhere) return false;
    if (hasToWait(recipientId)) afterEarlier(recipientId, sendPlain);
    else emit();
    return true;
  }

  const expiresAt = Date.now() + CALL_SIGNAL_TTL_MS;
  let message: OutgoingMessage | undefined; // the same at every try, so that it is taken once
  const sendSealed = () => {
    message ??= {
      identity,
      recipientOrvelId: recipientId,
      recipientPublicKey: publicKey,
      plaintext: JSON.stringify({ event, msg: signal }),
      type: "call_signal",
      messageId: randomUuid(),
      expiresAt,
      isKeptByRelay: isNextLasting(recipientId),
      skipLocalAppend: true,
      transient: true,
      wakeHint: callSignalWakeHint(event, recipientId, signal),
      ...callRingFor(event, signal),
    };
    return sendMessage(message);
  };
  const checkProfile = guardProfile();
  afterEarlier(recipientId, async () => {
    const hasWay = isElsewhere || (await hasOpenMailbox(recipientId));
    checkProfile();
    if (isOutdated(event, signal)) return;
    await (hasWay ? sendSealed() : sendPlain());
  });
  return true;
}

/** One event for all who get it plain. */
export function routeCallSignalItems(
  socket: RelaySocket,
  event: CallSignalEvent,
  base: CallSignal,
  items: readonly SignalItem[],
): void {
  const plain: SignalItem[] = [];
  for (const item of items) {
    const { to, ciphertext, nonce } = item;
    const contact = useContacts.getState().get(to);
    if (!hasToWait(to) && !(contact && (isForeign(contact) || canBeSealed(contact)))) {
      plain.push(item);
      continue;
    }
    const emit = () => void socket.emit(event, { ...base, items: [item] });
    routeCallSignal(socket, event, to, { ...base, ciphertext, nonce }, emit);
  }
  if (plain.length > 0) socket.emit(event, { ...base, items: plain });
}

/** By recipient, since the last one that stayed. */
const sentSince = new Map<string, number>();

function isNextLasting(recipientId: string): boolean {
  const count = (sentSince.get(recipientId) ?? 0) + 1;
  sentSince.set(recipientId, count % LASTING_EVERY);
  return count === LASTING_EVERY;
}

const WAKE_MEMORY_MS = 60_000;
const MAX_REMEMBERED = 512;
/** Group calls that have woken somebody: when, epoch ms, oldest first. */
const woken = new Map<string, number>();

/** A running group call wakes each member once a minute at most. */
export function callSignalWakeHint(
  event: CallSignalEvent,
  recipientId: string,
  { callId }: CallSignal,
): "call" | "silent" {
  if (event === "call:invite:v2") return "call";
  if (event !== "group_call:channel" || !isText(callId)) return "silent";
  const key = `${callId}|${recipientId}`;
  const now = Date.now();
  const last = woken.get(key);
  if (last !== undefined && Math.abs(now - last) < WAKE_MEMORY_MS) return "silent";
  woken.delete(key);
  woken.set(key, now);
  const [oldest] = woken.keys();
  if (woken.size > MAX_REMEMBERED && oldest) woken.delete(oldest);
  return "call";
}

/** Its end is to be heard of as well, or the notification would stay. */
export function wakeOnceMore(callId: string): void {
  for (const key of woken.keys()) if (key.startsWith(`${callId}|`)) woken.delete(key);
}

/** Of an invite. */
export const mediaOf = (value: unknown): CallMedia => (value === "video" ? "video" : "audio");

/** Lets the relay wake a closed app for a call at once. */
export const callRingFor = (
  event: CallSignalEvent,
  { callId, media }: CallSignal,
): { ring?: WireEnvelope["ring"] } =>
  event === "call:invite:v2" && isCallId(callId) ? { ring: { callId, media: mediaOf(media) } } : {};
