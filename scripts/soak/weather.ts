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
const SEND_EVENTS = ["envelope", "envelope:v2", "envelope:mb"];
const SECOND_MS = 1_000;
const DAY_MS = 86_400_000;
const LIE_MS = 70 * DAY_MS;
/** Relays keep mail for a month. */
const ABSENCE_DAYS = 40;
/** Of real time: until those who leave their phones off have done so. */
const LEAVING_MS = 10_000;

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

/** To its state of a while ago. */
async function putBack(relay: Relay, whileMs: number): Promise<void> {
  const goBack = relay.remember();
  await pause(whileMs);
  goBack();
}

/** To whoever asks next, after a login. */
function lieAboutTime(relay: Relay, now: number): void {
  const answer = { error: "stale_signature", now: now + LIE_MS };
  relay.spoil("GET /turn/credentials", { status: 401, answer });
}

export async function spoil(
  relays: Relays,
  random: () => number,
  isOver: () => boolean,
): Promise<void> {
  while (!isOver()) {
    await pause(random() * 300);
    const relay = oneOf(relays.all, random);
    const what = random();
    if (what < 0.01) relay.dropConnections();
    else if (what < 0.015) await leave(relay, () => pause(random() * 3000));
    else if (what < 0.018) await putBack(relay, random() * 3000);
    else if (what < 0.03) lieAboutTime(relay, Date.now() + relays.aheadMs);
    else if (what < 0.06) relay.spoil(oneOf(SEND_EVENTS, random), { answer: { ok: true } });
    else if (what < 0.1) relay.deliverTwice();
    else relay.spoil(oneOf(REQUESTS, random), oneOf(SPOILT, random));
  }
  for (const relay of relays.all) {
    for (const name of [...REQUESTS, "GET /turn/credentials"]) relay.spoil(name, { delayMs: 0 });
  }
}

/**
 * As many days go by at once, and between two times a relay is away for minutes. All the while people
 * write. Weeks pass in the middle of it: `leaveFor` tells people of that beforehand.
 */
export async function letTimePass(
  relays: Relays,
  days: readonly number[],
  lengthMs: number,
  random: () => number,
  leaveFor: (weeks: Promise<void>) => void,
): Promise<void> {
  const passWeeks = async () => {
    await pause(LEAVING_MS);
    await relays.jump(ABSENCE_DAYS * DAY_MS);
  };
  for (const [step, count] of days.entries()) {
    await pause((lengthMs / days.length) * 0.6);
    await leave(oneOf(relays.all, random), async () => {
      for (let i = 0; i < 8; i++) {
        await relays.jump(15 * SECOND_MS);
        await pause(300);
      }
    });
    await pause((lengthMs / days.length) * 0.2);
    await relays.jump(count * DAY_MS);
    if (step !== Math.floor(days.length / 2)) continue;
    const weeks = passWeeks();
    leaveFor(weeks);
    await weeks;
  }
}
