/*
 * Runs the picking guard against a fake clock and a fake app state, to pin down when its flag
 * rises and falls. Setting `app.status` only changes what `current()` answers; the listeners hear
 * of a change when a test calls them. The guard's state lives in its module and outlasts a test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AppStateStatus } from "../appState/types";
import { forgetPicking, isPickerBusy, isPicking, withPickingGuard } from "./picking";

const app = vi.hoisted(() => ({
  status: "active" as AppStateStatus,
  listeners: new Set<(status: AppStateStatus) => void>(),
}));
vi.mock("../appState", () => ({
  appState: {
    current: () => app.status,
    onChange(listener: (status: AppStateStatus) => void) {
      app.listeners.add(listener);
      return () => app.listeners.delete(listener);
    },
  },
}));

// The guard reads `Date.now` and `performance.now`, so both clocks have to move with the timers.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("the flag holds until shortly after the app is back", async () => {
  app.status = "background";
  const picked = withPickingGuard(async () => "picture");
  expect(isPicking()).toBe(true);
  expect(await picked).toBe("picture");
  vi.advanceTimersByTime(1000);
  // The call is over, so this reaches the listener that waits for the return. It unsubscribes at
  // once and starts the last 250 ms.
  for (const listener of app.listeners) listener("active");
  expect(app.listeners.size).toBe(0);
  vi.advanceTimersByTime(249);
  expect(isPicking()).toBe(true);
  vi.advanceTimersByTime(1);
  expect(isPicking()).toBe(false);
});

test("it ends after a failure too, even if the app never says that it is back", async () => {
  app.status = "background";
  const failing = withPickingGuard(async () => {
    throw new Error("no camera");
  });
  await expect(failing).rejects.toThrow("no camera");
  // 4000 ms of waiting for the return and 250 ms after it: the flag falls at 4250.
  vi.advanceTimersByTime(4249);
  expect(isPicking()).toBe(true);
  vi.advanceTimersByTime(1);
  expect(isPicking()).toBe(false);
});

test("no question is open once it is answered, or while what was chosen is still being copied", async () => {
  app.status = "active";
  await withPickingGuard(async () => "picture");
  // The flag itself is still up for 250 ms, but no call is unanswered any more.
  expect(forgetPicking()).toBe(false);
  let end = () => {};
  const copying = withPickingGuard(() => new Promise<void>((resolve) => (end = resolve)));
  // Notes the time of the return. 2000 ms later the user counts as back, so the answer is false
  // although the call is still open.
  for (const listener of [...app.listeners]) listener("active");
  vi.advanceTimersByTime(2_000);
  expect(forgetPicking()).toBe(false);
  end();
  await copying;
});

test("it stays for a question that follows at once", async () => {
  app.status = "active";
  await withPickingGuard(async () => "microphone");
  let answer = () => {};
  const second = withPickingGuard(() => new Promise<void>((resolve) => (answer = resolve)));
  // The first question's clearing comes due in this time, finds a newer id and leaves the flag
  // alone.
  vi.advanceTimersByTime(1000);
  expect(isPicking()).toBe(true);
  answer();
  await second;
  vi.advanceTimersByTime(250);
  expect(isPicking()).toBe(false);
});

test("it ends when the user is back for longer than between two questions, though what was chosen is still being copied", async () => {
  // Time passes before the status changes: `afterMs` is how long the app stayed in its former
  // state.
  const move = (status: AppStateStatus, afterMs = 0) => {
    vi.advanceTimersByTime(afterMs);
    app.status = status;
    for (const listener of [...app.listeners]) listener(status);
  };
  app.status = "active";
  let end = () => {};
  const copying = withPickingGuard(() => new Promise<void>((resolve) => (end = resolve)));
  move("background", 10_000); // a slow phone opens the picker only now
  move("active", 60_000);
  // 1999 ms in front are one too few for a real return, so leaving again wipes the noted time.
  move("background", 1_999); // the camera, after the question for it
  expect(isPicking()).toBe(true);
  move("active", 60_000);
  expect(isPicking()).toBe(true);
  // With 2000 ms the return is final. Leaving no longer wipes it, and the flag is down while the
  // call is still busy.
  move("background", 2_000);
  expect([isPicking(), isPickerBusy()]).toEqual([false, true]);
  move("active", 1_000);
  expect(isPicking()).toBe(false);
  end();
  await copying;
  vi.advanceTimersByTime(250);
  expect([isPickerBusy(), app.listeners.size]).toEqual([false, 0]);
});

test("a question that is never answered keeps no app unlocked", async () => {
  const ask = () => void withPickingGuard(() => new Promise(() => {}));
  ask();
  // The limit is exclusive: at exactly five minutes the call no longer counts, though its promise
  // never settles.
  vi.advanceTimersByTime(5 * 60_000);
  expect(isPicking()).toBe(false);
  ask();
  expect(isPicking()).toBe(true);
  expect(forgetPicking()).toBe(true); // its window has been closed
  expect(isPicking()).toBe(false);
});
