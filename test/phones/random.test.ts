import { expect, test } from "vitest";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";

/**
 * Two phones that write to each other while everything goes wrong that can. RANDOM_SEED=<seed>
 * repeats one run, RANDOM_RUNS=<number> makes so many, RANDOM_STEPS=<number> makes them longer.
 */

const { RANDOM_SEED, RANDOM_RUNS = "1", RANDOM_STEPS = "60" } = process.env;
const firstSeed = Number(RANDOM_SEED ?? Math.floor(Math.random() * 1e9));

const SECOND_MS = 1_000;
const MINUTE_MS = 60 * SECOND_MS;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** Relays forget mail after a month. */
const MAX_DAYS = 20;
const SEND_EVENTS = ["envelope:mb", "envelope", "envelope:v2"] as const;

type Random = () => number;

/** Numbers from 0 to 1, the same for the same seed. */
function randomFrom(seed: number): Random {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let bits = Math.imul(state ^ (state >>> 15), state | 1);
    bits ^= bits + Math.imul(bits ^ (bits >>> 7), bits | 61);
    return ((bits ^ (bits >>> 14)) >>> 0) / 2 ** 32;
  };
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

class Storm {
  readonly story: string[] = [];
  private written = 0;
  private days = 0;
  private readonly sending = new Set<Promise<unknown>>();

  constructor(
    private readonly relays: Relays,
    private readonly phones: readonly [Phone, Phone],
    private readonly random: Random,
  ) {}

  private pick<T>(...choices: readonly T[]): T {
    return choices[Math.floor(this.random() * choices.length)] as T;
  }

  async step(): Promise<void> {
    const phone = this.pick(...this.phones);
    const event = this.pick(...SEND_EVENTS);
    const { official } = this.relays;
    const steps: [weight: number, name: string, run: () => unknown][] = [
      [30, "write", () => this.write(phone)],
      [4, `refuse ${event}`, () => official.spoil(event, { answer: { ok: false, error: "busy" } })],
      [4, `drop ${event}`, () => official.spoil(event, { dropped: true })],
      [4, `lose the answer to ${event}`, () => official.spoil(event, { lost: true })],
      [4, `hold back ${event}`, () => official.spoil(event, { delayMs: 300 })],
      [4, "deliver twice", () => official.deliverTwice()],
      [3, "lose all connections", () => official.dropConnections()],
      [3, "restart", () => phone.restart()],
      [3, "kill", () => phone.kill().then(() => phone.start())],
      [3, "cut", () => phone.cut()],
      [5, "restore", () => phone.restore()],
      [3, "background", () => phone.background()],
      [3, "foreground", () => phone.foreground()],
      [5, "20 s pass", () => this.relays.jump(20 * SECOND_MS)],
      [3, "10 min pass", () => this.relays.jump(10 * MINUTE_MS)],
      [2, "a day passes", () => this.days++ < MAX_DAYS && this.relays.jump(DAY_MS)],
    ];
    let at = this.random() * steps.reduce((sum, [weight]) => sum + weight, 0);
    const [, name, run] = steps.find(([weight]) => (at -= weight) < 0) ?? steps[0]!;
    this.story.push(`${phone === this.phones[0] ? "Anna" : "Ben"}: ${name}`);
    await run();
    if (this.random() < 0.5) await pause(this.random() * 100);
  }

  /** As on a screen, where the next text can be written while the last one is on its way. */
  private async write(phone: Phone): Promise<void> {
    const peer = this.phones.find((other) => other !== phone) as Phone;
    const sending = phone.app.write(peer.orvelId, `text ${++this.written}`).catch(() => {});
    this.sending.add(sending);
    if (this.random() < 0.5) await Promise.race([sending, pause(200)]);
  }
}

async function historyOf(phone: Phone, peer: Phone) {
  const messages = await phone.app.db.loadMessagesByChat(peer.orvelId);
  const texts = Object.fromEntries(messages.map(({ id, body }) => [id, body]));
  const unsent = messages.filter(({ deliveryStatus: status }) => status === "pending" || status === "failed");
  const jobs = await phone.app.db.loadOutboxJobs();
  const now = Date.now();
  return { texts, unsent: unsent.map(({ id, body, deliveryStatus, createdAt }) => `${body}: ${deliveryStatus} ${(now-createdAt)/1000} ${JSON.stringify(jobs.find(({ msgId }) => msgId === id) ?? null)}`) };
}

/** The network works again, time passes, and the users retry what failed. */
async function calmDown(relays: Relays, phones: readonly [Phone, Phone]): Promise<void> {
  const [anna, ben] = phones;
  for (const event of SEND_EVENTS) relays.official.spoil(event, { delayMs: 0 });
  await Promise.all(phones.map((phone) => phone.restore()));
  await relays.jump(11 * MINUTE_MS);
  await Promise.all(phones.map((phone) => phone.restart()));
  const isEqual = async () => {
    const [annas, bens] = await Promise.all([historyOf(anna, ben), historyOf(ben, anna)]);
    expect({ unsent: [annas.unsent, bens.unsent], texts: annas.texts }).toEqual({
      unsent: [[], []],
      texts: bens.texts,
    });
  };
  for (let waitMs = 100; ; waitMs *= 1.3) {
    const end = Date.now() + waitMs;
    while (Date.now() < end) {
      if (await isEqual().then(() => true, () => false)) return;
      await pause(20);
    }
    if (waitMs > 3_000) return isEqual();
    for (const [phone, peer] of [[anna, ben], [ben, anna]] as const) {
      for (const { id, deliveryStatus } of await phone.app.messages.loadChat(peer.orvelId)) {
        if (deliveryStatus === "failed") await phone.app.retry(peer.orvelId, id);
      }
    }
    await relays.jump(40 * SECOND_MS);
  }
}

test.each(Array.from({ length: Number(RANDOM_RUNS) }, (_, i) => firstSeed + i))(
  "whatever happens, both phones end with the same history (seed %i)",
  async (seed) => {
    const relays = await startRelays();
    const phones = await startPhones(relays, "Anna", "Ben");
    const [anna, ben] = phones;
    await anna.app.contacts.addByOrvelId(ben.orvelId);
    if (seed % 2) await ben.app.contacts.addByOrvelId(anna.orvelId);
    const storm = new Storm(relays, phones, randomFrom(seed));
    try {
      for (let i = 0; i < Number(RANDOM_STEPS); i++) await storm.step();
      await calmDown(relays, phones);
    } catch (error) {
      console.log(`RANDOM_SEED=${seed}\n${storm.story.join("\n")}`);
      throw error;
    }
  },
);
