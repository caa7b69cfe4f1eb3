import { setTimeout as pause } from "node:timers/promises";
import type { Relay } from "../../relay/relay";
import type { Spoilt } from "../../relay/testControls";
import type { Relays } from "../../test/phones/relays";

/** What goes wrong at the relays, and the time that passes. */

const REQUESTS = [
  "envelope",
  "envelope:v2",
  "envelope:mb",
  "envelope:ack",
  "mailbox:auth:response",
  "prekeys:upload",
  "prekeys:fetch",
  "deliveryToken:register",
  "GET /identity/:id",
  "GET /prekeys/bundle/:id",
  "POST /mailbox/fetch",
];
const SPOILT: Spoilt[] = [
  { answer: { ok: false, error: "busy" }, status: 503 },
  { dropped: true },
  { lost: true },
  { delayMs: 300 },
  { delayMs: 3000 },
];
const SECOND_MS = 1_000;
const DAY_MS = 86_400_000;

const oneOf = <T>(list: readonly T[], random: () => number): T =>
  list[Math.floor(random() * list.length)] as T;

const away = new Set<Relay>();

/** Nobody reaches the relay while `others` last. */
async function leave(relay: Relay, others: () => Promise<unknown>): Promise<void> {
  if (away.has(relay)) return;
  away.add(relay);
  await relay.stop();
  await others();
  await relay.restart();
  away.delete(relay);
}

export async function spoil(
  relays: readonly Relay[],
  random: () => number,
  isOver: () => boolean,
): Promise<void> {
  while (!isOver()) {
    await pause(random() * 300);
    const relay = oneOf(relays, random);
    const what = random();
    if (what < 0.01) relay.dropConnections();
    else if (what < 0.015) await leave(relay, () => pause(random() * 3000));
    else if (what < 0.1) relay.deliverTwice();
    else relay.spoil(oneOf(REQUESTS, random), oneOf(SPOILT, random));
  }
  for (const relay of relays) for (const name of REQUESTS) relay.spoil(name, { delayMs: 0 });
}

/**
 * `days` go by, more or less evenly, and between two of them a relay is away for minutes. All the while
 * people write.
 */
export async function letTimePass(
  relays: Relays,
  days: number,
  lengthMs: number,
  random: () => number,
): Promise<void> {
  const steps = Math.ceil(days / 3);
  for (let left = days; left > 0; left -= 3) {
    await pause((lengthMs / steps) * 0.6);
    await leave(oneOf(relays.all, random), async () => {
      for (let i = 0; i < 8; i++) {
        await relays.jump(15 * SECOND_MS);
        await pause(300);
      }
    });
    await pause((lengthMs / steps) * 0.2);
    await relays.jump(Math.min(3, left) * DAY_MS);
  }
}
