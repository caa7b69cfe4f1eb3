import { giveUpAfter } from "@/platform/time/timers";
import { tor } from "@/platform/tor";
import { CALL_SIGNAL_EVENTS } from "@/types/callSignals";
import { isText, parseJson } from "@/utils/json";
import { onTorStatus, startTor, TorNotReadyError } from "./tor";

type SocketListener = (...args: unknown[]) => void;
type TorLane = "control" | "mailbox";

const MAILBOX_FORWARD_EVENTS = ["mailbox:challenge", "auth:ok", "error_msg", "envelope:mb"];

/** What the relay sends to a logged-in identity. Other events never reach the app. */
export const IDENTITY_FORWARD_EVENTS: readonly string[] = [
  "auth:challenge",
  "auth:ok",
  "error_msg",
  "envelope",
  "envelope:v2",
  "msg:delivered",
  "group:rekey_dist",
  "push:register",
  ...CALL_SIGNAL_EVENTS,
  "pubchannel:msg",
  "pubchannel:ban",
  "pubchannel:delete",
  "pubchannel:tombstone",
];

const REDIAL_MS = 2000;
const MAX_REDIAL_MS = 60_000;
const ACK_PREFIX = "__ack:";

let lanes = 0;

/** A relay connection that the Tor module keeps, used like a Socket.IO client's socket. */
export class TorSioSocket {
  /** The present lane; a new one at every opening. */
  id = "";
  connected = false;
  private readonly handlers = new Map<string, Set<SocketListener>>();
  private readonly acks = new Map<string, SocketListener>();
  private ackCounter = 0;
  /** End the timed requests that wait for an answer on this lane. */
  private readonly giveUps = new Set<() => void>();
  private stopListening: (() => void) | null = null;
  private stopWaiting: (() => void) | null = null;

  constructor(
    readonly url: string,
    /** Handshake fields. Every dial sends them as they stand then. */
    readonly auth: Record<string, unknown>,
    readonly forwardEvents: readonly string[] = MAILBOX_FORWARD_EVENTS,
    readonly lane: TorLane = "mailbox",
  ) {
    if (!tor.module()) throw new Error("[tor] native module unavailable");
    this.connect();
  }

  on(event: string, listener: SocketListener): this {
    const listeners = this.handlers.get(event) ?? new Set();
    this.handlers.set(event, listeners.add(listener));
    return this;
  }

  /** Without a listener, all of the event's. */
  off(event: string, listener?: SocketListener): this {
    if (listener) this.handlers.get(event)?.delete(listener);
    else this.handlers.delete(event);
    return this;
  }

  /** `onAnswer` gets what the relay acknowledges with, whenever that comes. */
  emit(event: string, payload: unknown = {}, onAnswer?: SocketListener): this {
    this.send(event, payload, onAnswer ? this.awaitAck(onAnswer) : null);
    return this;
  }

  /** Its `emit` calls back exactly once, with an error when no answer came in time. */
  timeout(limitMs: number) {
    return {
      emit: (
        event: string,
        payload: unknown,
        onAnswer: (error: Error | null, answer?: unknown) => void,
      ): void => {
        const ackId = this.awaitAck((answer) => {
          end();
          onAnswer(null, answer);
        });
        const giveUp = () => {
          end();
          this.acks.delete(ackId);
          onAnswer(new Error("operation has timed out"));
        };
        const callOff = giveUpAfter(limitMs, giveUp);
        const end = () => {
          callOff();
          this.giveUps.delete(giveUp);
        };
        this.giveUps.add(giveUp);
        this.send(event, payload, ackId);
      },
    };
  }

  connect(): this {
    if (this.stopListening || !tor.module()) return this;
    const id = `${this.lane === "control" ? "ctl" : "mbx"}-${++lanes}`;
    this.id = id;
    this.stopListening = tor.onEvent("OrvelTorSio", (event) => {
      if (event.id === id) this.dispatch(event.event, event.args);
    });
    void this.dial(id, 0);
    return this;
  }

  /**
   * Silent: no listener hears of it. The listeners stay for a later `connect`.
   */
  disconnect(): this {
    this.connected = false;
    this.stopListening?.();
    this.stopListening = null;
    this.stopWaiting?.();
    this.endRequests();
    tor
      .module()
      ?.sioDisconnect(this.id)
      .catch(() => {});
    return this;
  }

  removeAllListeners(): this {
    this.handlers.clear();
    this.acks.clear();
    return this;
  }

  private awaitAck(onAnswer: SocketListener): string {
    const ackId = `k${++this.ackCounter}`;
    this.acks.set(ackId, onAnswer);
    return ackId;
  }

  private send(event: string, payload: unknown, ackId: string | null): void {
    tor
      .module()
      ?.sioEmit(this.id, event, JSON.stringify(payload ?? {}), ackId)
      .catch(() => {}); // the caller's time limit covers it
  }

  private isOpen(id: string): boolean {
    return this.id === id && this.stopListening !== null;
  }

  private async dial(id: string, attempt: number): Promise<void> {
    try {
      await startTor().catch((error: unknown) => {
        if (error instanceof TorNotReadyError) throw error; // never by a way the user ruled out
      });
      if (!this.isOpen(id)) return;
      const auth = JSON.stringify(asTexts(this.auth));
      await tor.module()?.sioConnect(id, this.url, auth, JSON.stringify(this.forwardEvents));
    } catch {
      if (this.isOpen(id)) this.dialLater(id, attempt);
    }
  }

  /** A Tor that has just come up needn't be waited for. */
  private dialLater(id: string, attempt: number): void {
    const dial = () => {
      this.stopWaiting?.();
      void this.dial(id, attempt + 1);
    };
    const timer = setTimeout(dial, Math.min(MAX_REDIAL_MS, REDIAL_MS * 2 ** attempt));
    const stopListening = onTorStatus(({ state }) => {
      if (state === "on") dial();
    });
    this.stopWaiting = () => {
      clearTimeout(timer);
      stopListening();
      this.stopWaiting = null;
    };
  }

  private dispatch(event: string, argsJson: string): void {
    const args = parseArgs(argsJson);
    if (event.startsWith(ACK_PREFIX)) {
      const ackId = event.slice(ACK_PREFIX.length);
      const onAnswer = this.acks.get(ackId);
      this.acks.delete(ackId);
      onAnswer?.(...args);
      return;
    }
    const isLost = event === "disconnect" || (event === "connect_error" && this.connected);
    if (isLost) {
      this.lose(event === "disconnect" ? args : ["transport close"]);
      return;
    }
    if (event === "connect") this.connected = true;
    this.call(event, args);
  }

  private lose(args: unknown[]): void {
    this.connected = false;
    this.call("disconnect", args);
    this.endRequests();
  }

  /** No answer can reach them any more. */
  private endRequests(): void {
    for (const giveUp of [...this.giveUps]) giveUp();
  }

  private call(event: string, args: unknown[]): void {
    for (const listener of [...(this.handlers.get(event) ?? [])]) {
      try {
        listener(...args);
      } catch {} // one that fails must not keep the others from running
    }
  }
}

/** Handshake values travel as texts. */
const asTexts = (auth: Record<string, unknown>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(auth)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => [name, isText(value) ? value : JSON.stringify(value)]),
  );

function parseArgs(json: string): unknown[] {
  const args = parseJson(json);
  return Array.isArray(args) ? args : [];
}
