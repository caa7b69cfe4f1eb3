import type { TorSioSocket } from "@/net/torSocket";

type Listener = (...args: unknown[]) => void;
type Payload = Record<string, unknown>;

/** A lane that leads nowhere: a test says what comes from the relay, and sees what goes there. */
export class FakeSocket {
  static readonly opened: FakeSocket[] = [];
  connected = true;
  isClosed = false;
  /** Times of the dials after the first one, epoch ms. */
  readonly redials: number[] = [];
  readonly sent: { event: string; payload: Payload }[] = [];
  /** How the relay acknowledges; undefined leaves a request without an answer. */
  acknowledge: (event: string, payload: Payload) => unknown = () => undefined;
  private readonly listeners = new Map<string, Set<Listener>>();

  constructor(
    readonly url: string,
    readonly auth: Payload,
  ) {
    FakeSocket.opened.push(this);
  }

  static get newest(): FakeSocket {
    const socket = FakeSocket.opened.at(-1);
    if (!socket) throw new Error("no socket was opened");
    return socket;
  }

  /** The last payload sent with an event. */
  payloadOf = (event: string): Payload | undefined =>
    this.sent.findLast((sent) => sent.event === event)?.payload;

  come(event: string, payload: unknown = {}): void {
    if (event === "disconnect") this.connected = false;
    for (const listener of [...(this.listeners.get(event) ?? [])]) listener(payload);
  }

  on(event: string, listener: Listener): this {
    this.listeners.set(event, (this.listeners.get(event) ?? new Set()).add(listener));
    return this;
  }
  off(event: string, listener: Listener): this {
    this.listeners.get(event)?.delete(listener);
    return this;
  }
  emit(event: string, payload: Payload): this {
    this.sent.push({ event, payload });
    return this;
  }
  timeout = (limitMs: number) => ({
    emit: (
      event: string,
      payload: Payload,
      onAnswer: (error: Error | null, answer?: unknown) => void,
    ): void => {
      this.emit(event, payload);
      const answer = this.acknowledge(event, payload);
      if (answer !== undefined) onAnswer(null, answer);
      else setTimeout(() => onAnswer(new Error("operation has timed out")), limitMs);
    },
  });
  removeAllListeners(): this {
    this.listeners.clear();
    return this;
  }
  /** Does nothing on an open lane. */
  connect(): this {
    if (!this.isClosed) return this;
    this.redials.push(Date.now());
    this.isClosed = false;
    return this;
  }
  disconnect(): this {
    this.connected = false;
    this.isClosed = true;
    return this;
  }

  asSocket = (): TorSioSocket => this as unknown as TorSioSocket;
}
