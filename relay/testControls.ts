import { isRecord } from "@/utils/json";

export interface LogEntry {
  /** "POST /prekeys", "envelope:v2" */
  name: string;
  body: unknown;
}

/** What goes wrong with a request or an event. */
export interface Spoilt {
  delayMs?: number;
  /**
   * Answered in place of the relay's own answer; a status alone gives an error. An envelope that is
   * answered with `{ ok: true }` is lost, and nobody hears of it.
   */
  status?: number;
  answer?: unknown;
  /** The relay does what was asked, and answers something else. */
  change?(answer: unknown): unknown;
  /** The relay does what was asked, but its answer never arrives. */
  lost?: true;
  /** The relay never hears of it. */
  dropped?: true;
  /** So often; 1 unless said otherwise. */
  times?: number;
  /** Spoils only one in so many. */
  every?: number;
}

/** Lets tests see what clients sent, and spoil what the relay does. */
export class TestControls {
  readonly log: LogEntry[] = [];
  /** Ids of the envelopes that the relay has taken, also where its answer got lost or was a lie. */
  readonly taken = new Set<unknown>();
  /** Ids of those that a recipient says to have. */
  readonly acknowledged = new Set<unknown>();
  /** Ids of those that came with the recipient's name. */
  readonly named = new Set<unknown>();
  /** When the last one came for somebody. */
  readonly lastNamedAt = new Map<unknown, number>();
  private readonly spoilt = new Map<string, Spoilt & { times: number; asked: number }>();

  private copies = 1;

  constructor(
    private readonly keepLog: boolean,
    private readonly now: () => number,
  ) {}

  /** The next envelope that is pushed to its recipient arrives twice. */
  deliverTwice(): void {
    this.copies = 2;
  }

  takeCopies(): number {
    const { copies } = this;
    this.copies = 1;
    return copies;
  }

  /** `name` is a route's or an event's, as in the log. */
  spoil(name: string, how: Spoilt): void {
    this.spoilt.set(name, { times: 1, asked: 0, ...how });
  }

  private readonly waiting = new Set<() => void>();

  private async wait(ms: number): Promise<void> {
    let goOn = () => {};
    await new Promise<void>((resolve) => {
      goOn = resolve;
      this.waiting.add(goOn);
      setTimeout(goOn, ms);
    });
    this.waiting.delete(goOn);
  }

  /** Time has passed, and all delays with it. */
  endDelays(): void {
    for (const goOn of this.waiting) goOn();
  }

  private note(name: string, body: unknown): void {
    if (!isRecord(body)) return;
    const { id, to, ackIds } = body;
    if (name === "envelope" || name === "envelope:v2") {
      this.named.add(id);
      this.lastNamedAt.set(to, this.now());
    }
    if (name === "envelope:ack") this.acknowledged.add(id);
    if (Array.isArray(ackIds)) for (const one of ackIds) this.acknowledged.add(one);
  }

  /** Undefined when the answer got lost. */
  async run<T>(
    name: string,
    body: unknown,
    work: () => T,
    replace: (how: Spoilt) => T,
  ): Promise<T | undefined> {
    if (this.keepLog) this.log.push({ name, body });
    this.note(name, body);
    const how = this.spoilt.get(name);
    if (!how || ++how.asked % (how.every ?? 1) !== 0) return work();
    if (--how.times === 0) this.spoilt.delete(name);
    if (how.delayMs) await this.wait(how.delayMs);
    if (how.dropped) return undefined;
    if (how.status !== undefined || how.answer !== undefined) return replace(how);
    const answer = work();
    if (how.lost) return undefined;
    return how.change ? (how.change(answer) as T) : answer;
  }
}
