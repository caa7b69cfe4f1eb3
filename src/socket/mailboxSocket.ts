import { MAILBOX_ENABLED } from "@/config";
import { getActiveDbSlot, perProfile } from "@/db/local";
import { homeRelayOnionUrl } from "@/net/homeRelay";
import { putIntoMailbox } from "@/net/mailboxDelivery";
import {
  challengeNonce,
  epochFor,
  getLastMailboxConnectEpoch,
  getOwnMailboxesForEpochs,
  type Mailbox,
  mailboxAuthProof,
  mailboxClaim,
  msUntilDayEnds,
  setLastMailboxConnectEpoch,
} from "@/net/mailboxId";
import { onRelayTimeChange, relayNow } from "@/net/relayClock";
import { isTorAvailable, onTorStatus, startTor } from "@/net/tor";
import { TorSioSocket } from "@/net/torSocket";
import { appState } from "@/platform/appState";
import { namedTimers } from "@/platform/time/namedTimers";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { afterOthers } from "@/platform/turns";
import { hook } from "@/runtime/hook";
import { useContacts } from "@/store/contacts";
import type { MailboxAck, WireEnvelope } from "@/types/wire";
import { toB64 } from "@/utils/encoding";
import { comingDays } from "./mailbox/comingDays";
import { emptyMailboxes, noteForgotten } from "./mailbox/drain";
import { isToldRootInUse } from "./mailbox/toldRoot";
import { visitedUntil } from "./mailbox/visitedDays";
import { deliver } from "./receiving/delivery";
import { type EnvelopeHandler, parseReceivedEnvelope } from "./receiving/envelope";
import { onLogin } from "./relaySocket";

export { fetchMailboxOverTor } from "./mailbox/drain";

/**
 * The connection to the own relay that names no user: it logs in as the mailbox of the day,
 * together with those of the days before that may still hold mail.
 */

const RECONNECT_MS = 15_000;
const MAX_RECONNECT_MS = 300_000;
const MIN_RECONNECT_MS = 1000;
const JITTER = 0.2;
const LOGIN_LIMIT_MS = 60_000;
/** How long others wait for a login, once the identity has one or the last one was lost. */
const LOGIN_PATIENCE_MS = 30_000;
/** A login that lasts so long is taken for one that got all the mail. */
const SETTLED_MS = 60_000;
/** What a relay takes beside the mailbox that a login is for. */
const MAX_BOUND = 31;
/** For as long it keeps mail. */
const MAX_MISSED_DAYS = 31;
const ROTATION_DELAY_MS = 2000;
const MIN_ROTATION_MS = 1000;
const WITHDRAWAL_LIMIT_MS = 2000;
/** So long a new contact has for listing its mailboxes, as all but older apps do at once. */
const LISTING_MS = 30_000;

/** Tells the relay where a push for these mailboxes goes. */
export const bindEndpoint = hook<
  (socket: TorSioSocket, mailboxIdsB64: readonly string[]) => Promise<void>
>(async () => {});

interface Login {
  socket: TorSioSocket;
  slot: string;
  mailbox: Mailbox;
  /** The day's other one, and those of the days before, and for which the phone can be woken. */
  others: Mailbox[];
  /** Days before for which there was no room, as long as their mailboxes may hold mail. */
  olderDays: readonly number[];
  /** Also the mailboxes of the root that contacts are told. */
  namesTold: boolean;
  isAuthed: boolean;
  isSettled: boolean;
  /** Ids of the envelopes that came and aren't acknowledged. */
  waiting: Set<string>;
}

/** Null while no connection is wanted. */
let handler: EnvelopeHandler | null = null;
let login: Login | null = null;
/** The attempt that is about to make the next login. */
let opening: symbol | null = null;
let attempts = 0;
/**
 * Epoch ms: since when a login should come soon. After a lost network it does with the identity's, on its
 * own connection, however many attempts have failed until then.
 */
let expectedSince = 0;
const waitingForLogin = new Set<() => void>();
const loginListeners = new Set<() => void>();
let stopWakeTriggers: (() => void) | null = null;
const timers = namedTimers<"reconnect" | "watchdog" | "rotation" | "settled" | "told root">();

/** Null when there is no connection yet; it comes by itself then, unless there can't be any. */
export async function connectMailboxSocket(next: EnvelopeHandler): Promise<TorSioSocket | null> {
  if (!homeRelayOnionUrl() || !MAILBOX_ENABLED) return null;
  const isDialling = !timers.isSet("reconnect");
  if (login && isOfToday(login) && (login.socket.connected || isDialling)) return login.socket;
  if (!isTorAvailable()) return null;
  handler = next;
  stopWakeTriggers ??= armWakeTriggers();
  return openLogin();
}

export function disconnectMailboxSocket(): void {
  handler = null;
  opening = null;
  attempts = 0;
  timers.clear("reconnect", "told root");
  stopWakeTriggers?.();
  stopWakeTriggers = null;
  dropLogin();
  endWaiting();
}

export const isMailboxAuthed = (): boolean => Boolean(login?.isAuthed && login.socket.connected);

/** Each time that the relay has let the mailbox in. */
export const onMailboxLogin = (listener: () => void): void => void loginListeners.add(listener);

function endWaiting(): void {
  for (const end of waitingForLogin) end();
  waitingForLogin.clear();
}

async function waitWhileExpected(patienceMs: number): Promise<void> {
  expectedSince = Math.min(expectedSince, Date.now()); // the clock may have been put back
  const leftMs = expectedSince + patienceMs - Date.now();
  if (!handler || isMailboxAuthed() || leftMs <= 0) return;
  const login = () => new Promise<void>((resolve) => void waitingForLogin.add(resolve));
  await withTimeLimit(leftMs, "no mailbox", login).catch(() => {});
}

/** Ends with the login, or soon without one. */
export async function waitForMailboxLogin(patienceMs = LOGIN_PATIENCE_MS): Promise<void> {
  await waitWhileExpected(patienceMs);
  await waitWhileExpected(patienceMs); // anew, if the identity has logged in meanwhile
}

/** Null when it isn't known whether the envelope arrived. */
export async function sendViaMailbox(envelope: WireEnvelope): Promise<MailboxAck | null> {
  const own = login;
  if (!own || !isMailboxAuthed()) return null;
  const answer = await putIntoMailbox(own.socket, envelope);
  // The connection is dead and doesn't know it yet. The next envelope shall not wait for it as well.
  if (!answer && login === own && isMailboxAuthed()) reconnect();
  return answer;
}

/** Those that the relay may wake the phone for, now or on a coming day. */
const wakingIdsOf = ({ mailbox, others }: Login): string[] =>
  [mailbox, ...others.filter(({ epoch }) => epoch >= mailbox.epoch)].map((own) => own.mailboxIdB64);

/** Ends the wake-ups for all mailboxes. */
export async function retractMailboxWakeToken(): Promise<void> {
  if (!login || !isMailboxAuthed()) return;
  const { socket, mailbox } = login;
  const withdraw = (event: string, payload: object): Promise<void> =>
    new Promise((resolve) => {
      socket.timeout(WITHDRAWAL_LIMIT_MS).emit(event, payload, () => resolve());
    });
  await Promise.all([
    withdraw("mailbox:push:token", { mailboxId: mailbox.mailboxIdB64, expoToken: null }),
    ...wakingIdsOf(login).map((mailboxId) =>
      withdraw("mailbox:push:endpoint", { mailboxId, endpoint: null }),
    ),
  ]);
}

/**
 * At each login, and after the choice of a distributor. Only a new login can name the mailboxes of the
 * coming days, and the present one may have begun before the choice.
 */
export async function rebindUnifiedPush(): Promise<void> {
  const own = login;
  if (!own || !isMailboxAuthed()) return;
  const { socket, mailbox, others } = own;
  const namesComing = others.some(({ epoch }) => epoch > mailbox.epoch);
  const lacksComing = !namesComing && (await comingDays(mailbox.epoch)).length > 0;
  if (!lacksComing) await bindEndpoint(socket, wakingIdsOf(own));
  else if (login === own) reconnect();
}

/**
 * Yesterday always; before it, the days since the last login that got all its mail. One in the future was
 * noted by a wrong clock, and says nothing.
 */
export function missedDays(today: number, lastLogin: number | null): number[] {
  const last = lastLogin ?? today;
  const first = Math.max(last > today ? 0 : Math.min(last, today - 1), today - MAX_MISSED_DAYS, 0);
  return Array.from({ length: today - first }, (_, i) => first + i);
}

/** `random` lies between 0 and 1. */
export function reconnectDelayMs(attempt: number, random: number): number {
  const base = Math.min(RECONNECT_MS * 2 ** attempt, MAX_RECONNECT_MS);
  return Math.max(MIN_RECONNECT_MS, Math.round(base + base * JITTER * (2 * random - 1)));
}

/**
 * Timers stand still while the phone sleeps, so a login may have outlived its day; or it was made
 * while the clock was wrong.
 */
const isOfToday = ({ mailbox }: Login): boolean => mailbox.epoch === epochFor(relayNow());

async function openLogin(): Promise<TorSioSocket | null> {
  if (opening) return null;
  const attempt = Symbol();
  opening = attempt;
  try {
    await startTor();
    const slot = getActiveDbSlot();
    const today = epochFor(relayNow());
    const lastLogin = await getLastMailboxConnectEpoch(slot);
    // From the first login on no day is forgotten, though none has yet got all the mail.
    if (lastLogin === null) {
      const firstDay = Math.min(today, epochFor(Date.now()));
      await setLastMailboxConnectEpoch(Math.max(0, firstDay - 1), slot);
    }
    const missed = missedDays(today, lastLogin).reverse();
    const days = [today, ...(await comingDays(today)), ...missed];
    const namesTold = await isToldRootInUse();
    const [mailbox, ...others] = await getOwnMailboxesForEpochs(days, namesTold);
    const olderDays = [...new Set(others.splice(MAX_BOUND).map(({ epoch }) => epoch))];
    const url = homeRelayOnionUrl();
    if (opening !== attempt || !mailbox || !url) return null;
    if (today !== epochFor(relayNow())) {
      opening = null;
      return openLogin(); // the relay has told its time meanwhile
    }
    dropLogin();
    timers.clear("reconnect");
    login = logIn(url, { slot, mailbox, others, olderDays, namesTold });
    return login.socket;
  } catch {
    if (opening === attempt) scheduleReconnect();
    return null;
  } finally {
    if (opening === attempt) opening = null;
  }
}

type LoginNames = Pick<Login, "slot" | "mailbox" | "others" | "olderDays" | "namesTold">;

function logIn(url: string, names: LoginNames): Login {
  const { mailbox, others } = names;
  const socket = new TorSioSocket(url, {
    ...mailboxClaim(mailbox),
    ackDelivery: true,
    ...(others.length > 0 && { binds: others.map(mailboxClaim) }),
  });
  const own = { ...names, socket, isAuthed: false, isSettled: false, waiting: new Set<string>() };
  timers.setLimit("watchdog", LOGIN_LIMIT_MS, scheduleReconnect);

  const lose = () => {
    if (own.isAuthed) expectedSince = Date.now();
    own.isAuthed = false;
    own.isSettled = false;
    timers.clear("settled");
  };
  socket.on("connect", lose);
  socket.on("disconnect", () => {
    lose();
    scheduleReconnect();
  });
  socket.on("mailbox:challenge", (challenge) => {
    if (answerChallenge(own, challenge)) return;
    socket.disconnect();
    scheduleReconnect();
  });
  socket.on("auth:ok", () => noteLogin(own));
  socket.on("envelope:mb", (payload) => {
    const envelope = parseReceivedEnvelope(payload);
    if (!envelope) return;
    own.waiting.add(envelope.id);
    afterOthers(() => void take(own, envelope)); // one at a time, so that the interface goes on
  });
  return own;
}

function answerChallenge({ socket, mailbox, others }: Login, challenge: unknown): boolean {
  const nonce = challengeNonce(challenge);
  if (!nonce) return false;
  const sign = ({ signSecretKey }: Mailbox) => toB64(mailboxAuthProof(signSecretKey, nonce));
  const extraSigs = others.map((one) => ({ mailboxId: one.mailboxIdB64, sig: sign(one) }));
  socket.emit("mailbox:auth:response", {
    sig: sign(mailbox),
    ...(extraSigs.length > 0 && { extraSigs }),
  });
  return true;
}

function noteLogin(own: Login): void {
  own.isAuthed = true;
  endWaiting();
  own.waiting.clear(); // the relay sends again what it still has
  attempts = 0;
  timers.clear("watchdog", "reconnect");
  timers.setLimit("settled", SETTLED_MS, () => {
    own.isSettled = true;
    noteEmptied(own);
  });
  planRotation(own);
  emptyOlderDays(own).catch(() => {}); // the next login tries again
  rebindUnifiedPush().catch(() => {}); // the next login tries again
  for (const listener of loginListeners) listener();
}

/** A lane that comes back by itself after midnight still names yesterday's mailbox. */
function planRotation({ mailbox }: Login): void {
  const dayEndsMs = msUntilDayEnds(mailbox, relayNow()) + ROTATION_DELAY_MS;
  timers.setDate("rotation", Date.now() + Math.max(MIN_ROTATION_MS, dayEndsMs), reconnect);
}

async function take(own: Login, envelope: WireEnvelope): Promise<void> {
  if (!handler || login !== own) return;
  const acknowledge = () => {
    if (!own.waiting.delete(envelope.id)) return; // it came twice, or comes again
    own.socket.emit("envelope:ack", { id: envelope.id });
    noteForgotten(envelope);
    noteEmptied(own);
  };
  await deliver({ envelope, handler, acknowledge });
}

/** By profile: the day on which the older ones were visited last. */
const olderDaysVisit = perProfile(() => ({ day: 0 }));

/** Once a day: what lies there may be for a profile that is never opened. */
async function emptyOlderDays(own: Login): Promise<void> {
  const url = homeRelayOnionUrl();
  const visit = olderDaysVisit();
  const { olderDays, mailbox, slot } = own;
  if (olderDays.length === 0 || visit.day === mailbox.epoch || !handler || !url) return;
  const left = await emptyMailboxes(handler, url, olderDays);
  if (left !== null) visit.day = mailbox.epoch;
  if (left !== 0) return;
  if (visitedUntil(mailbox.epoch) !== null) {
    await setLastMailboxConnectEpoch(Math.max(...olderDays) + 1, slot);
  }
  own.olderDays = [];
  noteEmptied(own);
}

/** From now on the days before this one need no visit. Until then each login binds them again. */
function noteEmptied(own: Login): void {
  if (!own.isSettled || own.waiting.size > 0 || own.olderDays.length > 0) return;
  own.isSettled = false;
  const day = visitedUntil(own.mailbox.epoch);
  if (day !== null) setLastMailboxConnectEpoch(day, own.slot).catch(() => {});
}

function scheduleReconnect(): void {
  if (!handler || timers.isSet("reconnect")) return;
  timers.set("reconnect", reconnectDelayMs(attempts++, Math.random()), () => {
    if (!isMailboxAuthed()) reconnect();
  });
}

/** The other way round, the next login leaves them out: until then somebody may still write there. */
async function nameToldRoot(): Promise<void> {
  if (login?.namesTold === false && (await isToldRootInUse())) reconnect();
}

function reconnect(): void {
  if (!handler) return;
  dropLogin();
  void openLogin();
}

function dropLogin(): void {
  timers.clear("watchdog", "rotation", "settled");
  if (login?.isAuthed) expectedSince = Date.now();
  login?.socket.removeAllListeners().disconnect();
  login = null;
}

function armWakeTriggers(): () => void {
  const retryAtOnce = () => {
    if (!handler || opening || (login && isOfToday(login) && isMailboxAuthed())) return;
    timers.clear("reconnect");
    reconnect();
  };
  const stops = [
    onLogin(() => {
      expectedSince = Date.now();
    }),
    onTorStatus(({ state }) => {
      if (state === "on") retryAtOnce();
    }),
    appState.onChange((status) => {
      if (status === "active") retryAtOnce();
    }),
    onRelayTimeChange(() => {
      if (login && !isOfToday(login)) reconnect();
      else if (login?.isAuthed) planRotation(login);
    }),
    useContacts.subscribe(() => {
      if (login?.namesTold !== false || timers.isSet("told root")) return;
      timers.set("told root", LISTING_MS, () => void nameToldRoot().catch(() => {}));
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
