import { MAILBOX_ENABLED } from "@/config";
import { isForeign } from "@/net/homeRelay";
import { relayNow } from "@/net/relayClock";
import type { RelaySocket } from "@/socket/relaySocket";
import { sendMessage } from "@/socket/send";
import { isMailboxOpen } from "@/socket/sending/routes";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { CAP_SEALED_CALLS, contactHasCap } from "@/utils/caps";
import { tryFromB64 } from "@/utils/encoding";
import { isRecord, isText, parseRecord } from "@/utils/json";
import { fetchTurnConfig } from "@/webrtc/turn";

/**
 * What calls tell other phones goes one of two ways. Plain, as an event that the relay passes on at
 * once: it then sees who calls whom. Or sealed, in a message like any other.
 */

export const CALL_SIGNAL_EVENTS = [
  "call:invite:v2",
  "call:answer:v2",
  "call:ice:v2",
  "call:hangup:v2",
  "group_call:accept",
  "group_call:decline",
  "group_call:offer",
  "group_call:answer",
  "group_call:ice",
  "group_call:channel",
  "group_call:hangup",
] as const;

export type CallSignalEvent = (typeof CALL_SIGNAL_EVENTS)[number];
export type CallSignal = Record<string, unknown>;

export interface SignalItem {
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
  socket.on(event, (signal) => {
    if (isCallSignal(signal)) void (async () => handler(signal))().catch(() => {});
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

const canBeSealed = (contact: Contact): boolean =>
  MAILBOX_ENABLED && contactHasCap(contact, CAP_SEALED_CALLS);

/** By recipient: sealed signals leave in the order in which they were given. */
const chains = new Map<string, Promise<void>>();

function afterEarlier(recipientId: string, step: () => Promise<void>): void {
  const tail = (chains.get(recipientId) ?? Promise.resolve()).then(step).catch(() => {});
  chains.set(recipientId, tail);
  void tail.then(() => {
    if (chains.get(recipientId) === tail) chains.delete(recipientId);
  });
}

/** Ends once all sealed signals that were given so far have left, or failed. */
export const signalsHaveLeft = (): Promise<unknown> => Promise.all(chains.values());

/** False when the signal can't reach the recipient at all. What fails later isn't told. */
export function routeCallSignal(
  socket: RelaySocket,
  event: CallSignalEvent,
  recipientId: string,
  signal: CallSignal,
  sendPlain: () => void = () => socket.emit(event, { ...signal, to: recipientId }),
): boolean {
  const plainly = () => {
    sendPlain();
    return true;
  };
  const contact = useContacts.getState().get(recipientId);
  if (!contact) return plainly();
  const isElsewhere = isForeign(contact);
  if (!isElsewhere && !canBeSealed(contact)) return plainly();
  const publicKey = tryFromB64(contact.publicKeyB64);
  const { identity } = useIdentity.getState();
  if (!publicKey || !identity) return isElsewhere ? false : plainly();

  const sendSealed = () =>
    sendMessage({
      identity,
      recipientOrvelId: recipientId,
      recipientPublicKey: publicKey,
      plaintext: JSON.stringify({ event, msg: signal }),
      type: "call_signal",
      expiresAt: Date.now() + CALL_SIGNAL_TTL_MS,
      isKeptByRelay: isNextLasting(recipientId),
      skipLocalAppend: true,
      transient: true,
      wakeHint: callSignalWakeHint(event, recipientId, signal),
      ...callRingFor(event, signal),
    });
  afterEarlier(recipientId, async () => {
    const hasWay = isElsewhere || (await isMailboxOpen(recipientId).catch(() => false));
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
    const contact = useContacts.getState().get(item.to);
    if (!contact || !(isForeign(contact) || canBeSealed(contact))) {
      plain.push(item);
      continue;
    }
    const { to, ciphertext, nonce } = item;
    const sendPlain = () => void socket.emit(event, { ...base, items: [item] });
    routeCallSignal(socket, event, to, { ...base, ciphertext, nonce }, sendPlain);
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
  if (last !== undefined && now - last < WAKE_MEMORY_MS) return "silent";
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

/** Lets the relay wake a closed app for a call at once. */
export const callRingFor = (
  event: CallSignalEvent,
  { callId, media }: CallSignal,
): { ring?: WireEnvelope["ring"] } =>
  event === "call:invite:v2" && isCallId(callId)
    ? { ring: { callId, media: media === "video" ? "video" : "audio" } }
    : {};
