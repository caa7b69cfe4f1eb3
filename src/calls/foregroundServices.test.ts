/*
 * Runs the same story for the call service and the wake service: a start that fails in the
 * background is made up for when the app becomes active, unless the service was stopped before.
 * The app's state and the failures are simulated by the Node versions of the platform modules.
 */
import { setImmediate as settled } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { moveApp } from "@/platform/appState/index.node";
import { shownCallService } from "@/platform/callService/index.node";
import { setFault } from "@/platform/faults";
import { shownWakeService } from "@/platform/wakeService/index.node";
import { startCallService, stopCallService } from "./callService";
import { startCallWakeService, stopCallWakeService } from "./wakeService";

const startForCall = () => startCallService("Corvane", "Call in progress");

afterEach(() => moveApp("active"));

test.each([
  ["callService", startForCall, stopCallService, () => shownCallService() !== null],
  ["wakeService", startCallWakeService, stopCallWakeService, () => shownWakeService().isRunning],
])(
  "the %s that Android refuses to an app in the background starts on the user's return",
  async (...the) => {
    const [service, start, stop, isRunning] = the;
    // The fault is lifted only after the refusal has been dealt with, so that the next attempt, on
    // the user's return, can succeed.
    const startInBackground = async () => {
      moveApp("background");
      setFault(`${service}.start`, "fail");
      await start();
      await settled();
      setFault(`${service}.start`, null);
    };
    await startInBackground();
    expect(isRunning()).toBe(false);
    moveApp("active");
    await vi.waitFor(() => expect(isRunning()).toBe(true));
    stop();

    // Stopping must also withdraw a start that never succeeded, or the return would start a
    // service for a call that is over.
    await startInBackground();
    stop();
    moveApp("active");
    await settled();
    expect(isRunning()).toBe(false);
  },
);
