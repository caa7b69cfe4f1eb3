/*
 * Counts the visits to a left relay over three days of fake time. Both ways of emptying it are
 * faked to fail, so the account there is never deleted and the visits go on, at growing intervals
 * once its time is over.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { setHomeRelay } from "@/net/homeRelay";
import { DAY_MS } from "@/utils/durations";
import { logInToFakeRelay } from "../../../test/fakeRelay";
import { emptyAccount } from "./emptyAccount";
import { runMigrationHousekeeping, stopMigrationHousekeeping } from "./housekeeping";

vi.mock("./emptyAccount", () => ({ emptyAccount: vi.fn(async () => false), endVisits: () => {} }));
vi.mock("../mailbox/drain", async (original) => ({
  ...(await original<object>()),
  emptyMailboxes: async () => null,
}));

test("a relay that was left and is gone for good isn't dialled every few minutes for ever", async () => {
  await vault.unlock("self");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  onTestFinished(() => {
    stopMigrationHousekeeping();
    vi.useRealTimers();
  });
  logInToFakeRelay();
  const relay = { onion: `${"b".repeat(56)}.onion` };
  await setHomeRelay({ relay: null, since: 1, previous: { relay, until: Date.now() + DAY_MS } });
  const visitsInADay = async () => {
    const before = vi.mocked(emptyAccount).mock.calls.length;
    await vi.advanceTimersByTimeAsync(DAY_MS);
    return vi.mocked(emptyAccount).mock.calls.length - before;
  };
  // "drained" although nothing could be fetched: until its time is over, a failed visit changes
  // neither the outcome nor the interval of five minutes, which makes about 288 a day.
  expect(await runMigrationHousekeeping(createIdentity())).toBe("drained");
  expect(await visitsInADay()).toBeGreaterThan(200); // contacts may still write there
  // Each failure now doubles the interval: visits come about 10, 30, 70, 150, 310, 630 and 1270
  // minutes after the first failure that counts, and the next at 2550, on the third day.
  expect(await visitsInADay()).toBeLessThan(12);
  expect(await visitsInADay()).toBeGreaterThan(0);
});
