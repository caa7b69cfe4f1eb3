/*
 * Locks the built app on a faked phone and touches the lock screen's mark in ways that fall short
 * of a panic gesture. Both tests share the one app that beforeAll starts with a PIN and the lock
 * switched on. lockWith brings the lock with the wanted gesture set, and unlock enters the PIN,
 * which succeeds only if the touches did no harm.
 */
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, expect, test, vi } from "vitest";
import type { updatePanicConfig } from "@/store/lock/panicConfig";
import type { setPIN } from "@/store/lock/pin";
import type { usePreferences } from "@/store/preferences";
import type { AndroidApp } from "./phone";
import { shows, startOnline, takeIdentity } from "./started";

/** Taps on the lock screen's mark, which can erase everything, as the phone tells of them. */

const MARK = "CORVANE";
/** By then the settings have been read, and digits have been dealt with. */
const SETTLED_MS = 100;

let app: AndroidApp;
beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
  await app.inApp<typeof setPIN>("setPIN")("1234");
  await app.inApp<typeof usePreferences>("usePreferences").getState().set("appLockEnabled", true);
});

async function lockWith(gesture: "tap" | "hold"): Promise<void> {
  await app.inApp<typeof updatePanicConfig>("updatePanicConfig")({ gesture });
  // The gesture is set before this, so the lock screen that the return brings already goes by it.
  for (const to of ["background", "active"]) app.emit("appStateDidChange", { app_state: to });
  await shows(app, "Enter your PIN");
  await pause(SETTLED_MS);
}

async function unlock(): Promise<void> {
  for (const digit of "1234") {
    app.press(digit);
    await pause(SETTLED_MS);
  }
  await shows(app, "Your first conversation");
}

test("slow taps that a busy phone hands on together are no triple tap", async () => {
  await lockWith("tap");
  for (const tappedAt of [1_000, 2_000, 3_000]) {
    // Mocked for one touch and restored at once: the taps carry times a second apart, though they
    // are handed over back to back.
    const clock = vi.spyOn(Date, "now").mockReturnValue(tappedAt); // the phone's, not the app's
    app.touch(MARK);
    clock.mockRestore();
  }
  await pause(SETTLED_MS);
  await unlock();
});

test("two quick taps don't hold the mark, though the app never hears that the first one ended", async () => {
  await lockWith("hold");
  for (let tap = 1; tap <= 2; tap++) app.touch(MARK);
  // Long enough for a hold that was wrongly begun to run its course before the PIN is entered.
  await pause(3_500);
  await unlock();
  expect(app.errors).toEqual([]);
});
