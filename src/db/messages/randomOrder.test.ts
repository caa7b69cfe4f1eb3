/*
 * Plays random games between a simulated writer and the real message store, and checks the order
 * in which the texts end up. `Chat` holds the relay's time, the phone's lag behind it and the
 * queues of texts under way; `play` draws one step after another from a seeded generator, then
 * settles the chat so that what is still absent gets delivered. The body of a text is its number
 * in the order of writing, so a correct chat reads as ascending numbers. `Date.now` is mocked with
 * the phone's clock throughout a game.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { bringBackFromFuture, insertReceivedMessage, loadMessagesByChat, withDb } from "@/db/local";
import { inOwnTime, knownRelayTime, learnRelayTime, lookForSetClock } from "@/net/relayClock";
import type { SqlRow } from "@/platform/sqlite/types";
import type { ArrivingMessage } from "@/types/message";
import { randomFrom } from "../../../test/phones/randomFrom";
import { insertNewRow } from "../rows";

/**
 * One writes, and texts get lost and are sent once more; the other restores older backups, and puts the
 * clock back, and a relay lies about the time. What then comes by several ways in any order stands in the
 * order of writing, apart from what has failed and was sent by hand. ORDER_SEED=<number> begins elsewhere,
 * ORDER_RUNS=<number> plays longer.
 */

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
const TEXTS = 14;
const STEPS = 60;
/**
 * Taken before `Date.now` is mocked. Each game starts from this same moment.
 */
const START = Date.now();
const { ORDER_SEED = "1", ORDER_RUNS = "100" } = process.env;

interface Sent {
  number: number;
  /**
   * On the relay's clock; for a repeat the time of sending it again, not that of writing.
   */
  createdAt: number;
  isRepeat: boolean;
}

class Chat {
  /** On the relay's clock. */
  private now = START;
  private behindMs = 0;
  /**
   * Their new time is their place, so they are left out of the final check.
   */
  private readonly sentByHand = new Set<number>();
  private readonly writtenAt: number[] = [];
  /** On each way they keep their order. */
  private ways: Sent[][] = [[]];
  /**
   * The latest relay time among the texts delivered so far, repeats included.
   */
  private readAt = 0;
  private backup: SqlRow[] = [];

  constructor(
    private readonly id: string,
    private readonly writerId: string,
    private readonly random: () => number,
  ) {}

  phoneNow(): number {
    return this.now - this.behindMs;
  }

  write(): void {
    if (this.writtenAt.length === TEXTS) return;
    // `push` returns the new length, so the number is the index in `writtenAt`. A lost text keeps
    // its number and can still be repeated.
    const number = this.writtenAt.push(this.now) - 1;
    const isLost = this.random() < 0.4;
    if (!isLost) this.ways[0]?.push({ number, createdAt: this.now + 20, isRepeat: false });
  }

  async repeat(): Promise<void> {
    const arrived = await this.texts();
    const way: Sent[] = [];
    for (const number of this.writtenAt.keys()) {
      this.pass(100);
      // What is still under way elsewhere hasn't arrived either, so the same text can come twice.
      if (!arrived.includes(number)) way.push({ number, createdAt: this.now, isRepeat: true });
    }
    this.ways.push(way);
  }

  async deliver(): Promise<void> {
    const sent = this.ways[Math.floor(this.random() * this.ways.length)]?.shift();
    // The first way stays even when empty, because new texts and those sent by hand are put there.
    this.ways = this.ways.filter((way, i) => i === 0 || way.length > 0);
    if (!sent) return;
    const { number, createdAt, isRepeat } = sent;
    const nameOf = (one: number) => `${this.id} ${one}`;
    const after = number > 0 ? nameOf(number - 1) : null;
    const text: ArrivingMessage = {
      ...{
        id: nameOf(number),
        chatId: this.id,
        direction: "in",
        senderId: this.writerId,
        createdAt: inOwnTime(createdAt),
        sentAt: createdAt,
      },
      body: String(number),
      formerPlace: isRepeat
        ? {
            writtenAt: this.writtenAt[number] ?? 0,
            after,
            afterWrittenAt: this.writtenAt[number - 1],
          }
        : null,
    };
    // A text stamped 500 that comes after a repeat stamped 900 is late. A repeat never is, as it
    // brings its former place along.
    const isLate = !isRepeat && createdAt < this.readAt;
    this.readAt = Math.max(this.readAt, createdAt);
    // The clock may change between working out `createdAt` and storing the text.
    if (this.random() < 0.1) await this.changeTime();
    await insertReceivedMessage(text, false, undefined, isLate ? "late" : "end");
  }

  async backUp(): Promise<void> {
    this.backup = await withDb((db) =>
      db.all("SELECT * FROM messages WHERE chat_id = ?", [this.id]),
    );
  }

  async restore(): Promise<void> {
    await withDb(async (db) => {
      await db.run("DELETE FROM messages WHERE chat_id = ?", [this.id]);
      for (const row of this.backup) await insertNewRow(db, "messages", row);
    });
    // The restored phone has read nothing yet, so the next text isn't late.
    this.readAt = 0;
    if (this.random() < 0.7) this.ways = [[]]; // what was on its way went to the lost phone
  }

  /** Its writer sees that it has failed. */
  async sendByHand(): Promise<void> {
    const arrived = await this.texts();
    const number = this.writtenAt.findIndex(
      (at, i) => this.now - at > DAY_MS && !arrived.includes(i) && !this.sentByHand.has(i),
    );
    if (number < 0) return;
    this.sentByHand.add(number);
    this.ways[0]?.push({ number, createdAt: this.now, isRepeat: false });
  }

  /** The clock is set to the right time, or hours behind it; or a relay tells a time, and may lie. */
  async changeTime(): Promise<void> {
    // One draw decides: below 0.1 the clock is right, up to 0.3 it is as much as 8 hours behind,
    // up to 0.4 the relay claims to be 70 days ahead, and otherwise it tells the true time.
    const what = this.random();
    if (what < 0.1) this.behindMs = 0;
    else if (what < 0.3) this.behindMs = Math.round(this.random() * 8 * HOUR_MS);
    else await this.tellTime(what < 0.4 ? 70 * DAY_MS : 0);
  }

  async tellTime(aheadMs = 0): Promise<void> {
    learnRelayTime(JSON.stringify({ error: "stale_signature", now: this.now + aheadMs }));
    await showInPresent();
  }

  pass(limitMs: number): void {
    this.now += Math.ceil(this.random() * limitMs);
  }

  async settle(): Promise<void> {
    await this.tellTime();
    // After the true time is known, whatever hasn't arrived is put on a way once more, so no loss
    // outlasts the game.
    await this.repeat();
    while (this.ways.some((way) => way.length > 0)) await this.deliver();
  }

  isSentByHand(number: number): boolean {
    return this.sentByHand.has(number);
  }

  async texts(): Promise<number[]> {
    return (await loadMessagesByChat(this.id)).map(({ body }) => Number(body));
  }
}

async function showInPresent(): Promise<void> {
  const relayTime = knownRelayTime();
  if (relayTime !== null) await bringBackFromFuture(Math.max(relayTime, Date.now()));
}

async function play(seed: number): Promise<number[]> {
  const random = randomFrom(seed);
  const id = `chat ${seed}`;
  // With an even seed the writer has the ID of the chat itself, with an odd one another ID.
  const chat = new Chat(id, seed % 2 === 0 ? id : "member", random);
  await withDb((db) => db.run("DELETE FROM messages")); // the clock begins anew
  vi.spyOn(Date, "now").mockImplementation(() => chat.phoneNow());
  lookForSetClock();
  await chat.tellTime();
  for (let step = 0; step < STEPS; step++) {
    // Four of five pauses last up to half a second; the rest are split evenly between up to a
    // minute and up to 12 hours.
    chat.pass(random() < 0.8 ? 500 : random() < 0.5 ? MINUTE_MS : DAY_MS / 2);
    if (random() < 0.7 && lookForSetClock()) await showInPresent();
    // Each further draw shifts all that follow, so a changed step makes the same seed play another
    // game.
    const what = random();
    if (what < 0.35) chat.write();
    else if (what < 0.8) await chat.deliver();
    else if (what < 0.85) await chat.repeat();
    else if (what < 0.87) await chat.sendByHand();
    else if (what < 0.91) await chat.backUp();
    else if (what < 0.95) await chat.changeTime();
    else await chat.restore();
  }
  await chat.settle();
  return (await chat.texts()).filter((number) => !chat.isSentByHand(number));
}

test("texts stand in the order of writing, however they come", async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  for (let run = 0; run < Number(ORDER_RUNS); run++) {
    const seed = Number(ORDER_SEED) + run;
    const texts = await play(seed);
    // Only the order counts: [0, 2, 3] passes, [0, 3, 2] doesn't. The label names the seed with
    // which to play a failed game again.
    expect(texts, `ORDER_SEED=${seed}`).toEqual([...texts].sort((one, other) => one - other));
  }
}, 120_000);
