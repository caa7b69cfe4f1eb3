/*
 * Lets a call wait for the login while the app is in the background, so that only the return to
 * the front ends the wait.
 */
import { expect, test } from "vitest";
import { moveApp } from "@/platform/appState/index.node";
import { pause } from "@/platform/time/pause";
import { goOffline, logInToFakeRelay } from "../../test/fakeRelay";
import { reachRelayFor } from "./reachRelay";

test("a call that has waited begins only once its microphone can be heard", async () => {
  let isReached: boolean | undefined;
  const call = reachRelayFor("call 1").then((result) => {
    isReached = result;
  });
  await pause(50);
  moveApp("background");
  logInToFakeRelay();
  await pause(50);
  // Logged in by now, but `logInAndReturn` still waits for "active".
  expect(isReached).toBeUndefined();
  moveApp("active");
  await call;
  expect(isReached).toBe(true);
  goOffline();
});
