/*
 * Runs settleClock against a faked phone clock and a relay time fed in by hand, then reads a
 * stored text back to see which time it bears.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { getMessage, saveMessage } from "@/db/local";
import { confirmRelayTime, learnRelayTime } from "@/net/relayClock";
import { renewTurnConfig } from "@/runtime/services";
import { DAY_MS } from "@/utils/durations";
import { settleClock } from "./clockWatch";

const NOON = new Date(2026, 2, 26, 12).getTime();

let me: Identity;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
});
// Timers stay real, so awaited work goes on without being advanced.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date", "performance"], now: NOON }));
afterEach(() => void vi.useRealTimers());

const relaySays = (now: number) =>
  learnRelayTime(JSON.stringify({ error: "stale_signature", now }));

// The later of both clocks is the limit: relay at NOON and phone three days earlier give NOON, and
// the text stays; with both three days earlier, it moves there.
test.each([
  ["wrongly keep their times", NOON, NOON],
  ["to the right time come back with it", NOON - 3 * DAY_MS, NOON - 3 * DAY_MS],
])("texts from before the clock was put back %s", async (name, relayTime, shownAt) => {
  renewTurnConfig.register(async () => confirmRelayTime());
  await settleClock(me);
  relaySays(relayTime);
  await saveMessage({ id: name, chatId: "ben", direction: "in", body: "hi", createdAt: NOON });
  vi.setSystemTime(NOON - 3 * DAY_MS);
  await settleClock(me);
  expect((await getMessage(name))?.createdAt).toBe(shownAt);
});
