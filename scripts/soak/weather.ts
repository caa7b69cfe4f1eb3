import { setTimeout as pause } from "node:timers/promises";
import type { Relay } from "../../relay/relay";
import type { Spoilt } from "../../relay/testControls";

/** What goes wrong at the relays. */

const REQUESTS = [
  "envelope",
  "envelope:v2",
  "envelope:mb",
  "envelope:ack",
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

const oneOf = <T>(list: readonly T[], random: () => number): T =>
  list[Math.floor(random() * list.length)] as T;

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
    else if (what < 0.015) {
      await relay.stop();
      await pause(random() * 3000);
      await relay.restart();
    } else if (what < 0.1) relay.deliverTwice();
    else relay.spoil(oneOf(REQUESTS, random), oneOf(SPOILT, random));
  }
  for (const relay of relays) for (const name of REQUESTS) relay.spoil(name, { delayMs: 0 });
}
