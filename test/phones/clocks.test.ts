import { expect, test } from "vitest";
import { startPhone } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const MINUTE_MS = 60_000;

test.each([10 * MINUTE_MS, -10 * MINUTE_MS])(
  "a text with a short timer lives as long on a phone whose clock is %i ms off",
  async (clockAheadMs) => {
    const relays = await startRelays();
    const [anna, ben] = await Promise.all([
      startPhone({ relays, name: "Anna" }),
      startPhone({ relays, name: "Ben", clockAheadMs }),
    ]);
    await anna.scan(ben);
    await ben.scan(anna);
    await anna.app.messages.setChatEphemeralTimer(ben.orvelId, 60);
    await anna.app.write(ben.orvelId, "gone in a minute");
    const [text] = await until(async () => {
      const texts = await ben.app.db.loadMessagesByChat(anna.orvelId);
      return texts.length > 0 && texts;
    });
    const lifetimeMs = Number(text?.expiresAt) - (Date.now() + clockAheadMs);
    expect(lifetimeMs).toBeGreaterThan(0);
    expect(lifetimeMs).toBeLessThanOrEqual(MINUTE_MS);
  },
);
