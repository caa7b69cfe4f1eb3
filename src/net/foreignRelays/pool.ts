/*
 * Sends envelopes to relays over sockets that it opens, logs in under a throw-away mailbox and
 * keeps for later envelopes. A map holds the entry of each onion address, and senders to the same
 * one wait for the same `ready` promise. That promise settles once, by `auth:ok` or by `close`. An
 * entry ends through its `close`, which also takes it out of the map, so that a later send opens a
 * new one. HTTP requests go past the sockets and the map.
 */
import { challengeNonce, MAILBOX_NONCE_BYTES, type Mailbox, mailboxClaim } from "@/net/mailboxId";
import { NotReachedError } from "@/net/notReached";
import { relayBaseUrl } from "@/net/relay";
import type { TorHttpAnswer } from "@/net/tor";
import type { TorSioSocket } from "@/net/torSocket";
import { giveUpAfter } from "@/platform/time/timers";
import type { MailboxAck, WireEnvelope } from "@/types/wire";
import { toB64 } from "@/utils/encoding";
import { isRecord, isText } from "@/utils/json";
import { ACK_LIMIT_MS, putIntoMailbox, type Solve } from "../mailboxDelivery";

const DEFAULT_IDLE_MS = 300_000;
const DEFAULT_CONNECT_TIMEOUT_MS = 45_000;
const DEFAULT_SEND_TIMEOUT_MS = ACK_LIMIT_MS;

type PoolSocket = Pick<
  TorSioSocket,
  "on" | "emit" | "timeout" | "removeAllListeners" | "disconnect" | "connected"
>;

interface RelayPoolDeps {
  openSocket(url: string, handshake: Record<string, unknown>): PoolSocket;
  request(
    url: string,
    method: string,
    body: string,
    headers: Record<string, string>,
  ): Promise<TorHttpAnswer | null>;
  now(): number;
  /** A mailbox that serves for nothing but a login. */
  throwAwayMailbox(): Mailbox;
  prove(signSecretKey: Uint8Array, nonce: Uint8Array): Uint8Array;
  solve: Solve;
  idleMs?: number;
  connectTimeoutMs?: number;
  sendTimeoutMs?: number;
}

interface Entry {
  socket: PoolSocket;
  authed: boolean;
  /**
   * By `deps.now`. Set on opening, at the login, before an envelope goes out and after an answer.
   */
  lastUsed: number;
  /** Fails with the reason when the login does. */
  ready: Promise<void>;
  close(reason: string): void;
}

/** At most one logged-in connection to each relay where we have no account. */
export function createRelayPool(deps: RelayPoolDeps) {
  const {
    idleMs = DEFAULT_IDLE_MS,
    connectTimeoutMs = DEFAULT_CONNECT_TIMEOUT_MS,
    sendTimeoutMs = DEFAULT_SEND_TIMEOUT_MS,
  } = deps;
  const entries = new Map<string, Entry>();

  function open(onion: string): Entry {
    const mailbox = deps.throwAwayMailbox();
    const handshake = { ...mailboxClaim(mailbox), ackDelivery: true };
    const socket = deps.openSocket(relayBaseUrl(onion), handshake);
    // The promise below runs its function at once, so both hold the real ones before a listener or
    // timer can call them.
    let succeed = () => {};
    let fail: (reason: Error) => void = () => {};
    const ready = new Promise<void>((resolve, reject) => {
      succeed = resolve;
      fail = reject;
    });
    ready.catch(() => {}); // whoever waits for it hears of the failure
    const entry: Entry = {
      socket,
      authed: false,
      lastUsed: deps.now(),
      ready,
      close(reason) {
        // Declared further down, which works because nothing calls `close` before that line has
        // run.
        stopWaiting();
        entry.authed = false;
        // Two senders may wait for the same failed login. The first closes it and opens a new
        // entry; when the second closes the old one again, the new entry has to stay.
        if (entries.get(onion) === entry) entries.delete(onion);
        // The listeners go first, so that our own disconnecting doesn't come back as a
        // `disconnect` event.
        socket.removeAllListeners();
        socket.disconnect();
        // Lets go of senders that still wait for the login. After a login the promise is settled,
        // and this has no effect.
        fail(new Error(reason));
      },
    };
    // One limit for connecting and logging in together; only `auth:ok` or `close` stops it.
    const stopWaiting = giveUpAfter(connectTimeoutMs, () =>
      entry.close("foreign_relay_connect_timeout"),
    );
    // Entered before the login has ended, so that a second sender finds it and waits instead of
    // opening another.
    entries.set(onion, entry);

    socket.on("mailbox:challenge", (challenge) => {
      const nonce = challengeNonce(challenge);
      // The relay chooses what gets signed here, so anything but a nonce of the exact length ends
      // the connection. A challenge without one gives no length and is refused too.
      if (nonce?.length !== MAILBOX_NONCE_BYTES) return entry.close("foreign_relay_bad_challenge");
      const proof = deps.prove(mailbox.signSecretKey, nonce);
      socket.emit("mailbox:auth:response", { sig: toB64(proof) });
    });
    socket.on("auth:ok", () => {
      stopWaiting();
      entry.authed = true;
      entry.lastUsed = deps.now();
      succeed();
    });
    socket.on("error_msg", (refusal) => {
      // Once logged in, a refusal leaves the connection open.
      if (!entry.authed) entry.close(`foreign_relay_error:${codeOf(refusal)}`);
    });
    socket.on("connect_error", () => {
      if (!entry.authed) entry.close("foreign_relay_connect_error");
    });
    socket.on("disconnect", () => entry.close("foreign_relay_disconnected"));
    return entry;
  }

  /** Gives how many it closed. */
  function closeIdle(now: number): number {
    const idle = [...entries.values()].filter(({ lastUsed }) => now - lastUsed >= idleMs);
    for (const entry of idle) entry.close("foreign_relay_idle");
    return idle.length;
  }

  // `authed` only tells that the login went through once, so the socket is asked as well.
  const isUsable = (entry: Entry): boolean => entry.authed && entry.socket.connected;

  async function acquire(onion: string): Promise<Entry> {
    const existing = entries.get(onion);
    if (existing) {
      // A failed login of another sender isn't passed on: this one goes on to a new connection,
      // and hears only of that one's failure.
      await existing.ready.catch(() => {});
      if (isUsable(existing)) return existing;
      existing.close("foreign_relay_disconnected");
    }
    const entry = entries.get(onion) ?? open(onion); // another waiting sender may have opened it
    await entry.ready;
    return entry;
  }

  return {
    /** Null when the relay doesn't answer. Fails with a `NotReachedError` before anything has left. */
    async send(onion: string, envelope: WireEnvelope): Promise<MailboxAck | null> {
      closeIdle(deps.now()); // what the phone has slept through may be dead
      // Covers only the login. From `putIntoMailbox` on the envelope may have left, and a failure
      // there must not pass for one where nothing did.
      const entry = await acquire(onion).catch(() => {
        throw new NotReachedError("foreign_relay_unreachable");
      });
      entry.lastUsed = deps.now();
      const answer = await putIntoMailbox(entry.socket, envelope, sendTimeoutMs, deps.solve);
      // Silence doesn't count as use: the connection then ages from the moment of sending.
      if (answer) entry.lastUsed = deps.now();
      return answer;
    },

    http: (
      onion: string,
      path: string,
      method: string,
      body: string,
      headers: Record<string, string>,
    ): Promise<TorHttpAnswer | null> =>
      deps.request(relayBaseUrl(onion) + path, method, body, headers),

    closeIdle,
    closeAll(): void {
      // Goes through a copy, as each `close` deletes from the map.
      for (const entry of [...entries.values()]) entry.close("foreign_relay_closed");
    },

    size: (): number => entries.size,
    // False also while the login is still under way.
    isConnected(onion: string): boolean {
      const entry = entries.get(onion);
      return entry !== undefined && isUsable(entry);
    },
  };
}

export type RelayPool = ReturnType<typeof createRelayPool>;

/**
 * A refusal `{ code: "busy" }` ends up as "foreign_relay_error:busy", one of any other shape as
 * "foreign_relay_error:unknown".
 */
const codeOf = (refusal: unknown): string =>
  isRecord(refusal) && isText(refusal.code) ? refusal.code : "unknown";
