/*
 * Withdraws a stored push token without a connection, then with a relay that answers, and last
 * with one that doesn't. The steps share one store and build on each other.
 */
import { afterEach, expect, test, vi } from "vitest";
import { ss } from "@/utils/secureStore";
import { goOffline, logInToFakeRelay } from "../../../test/fakeRelay";
import { unregisterPushForActiveIdentity } from "./pushWithdrawal";

afterEach(() => {
  vi.useRealTimers();
  goOffline();
});

test("a push token is withdrawn, and waits three seconds at the most", async () => {
  await ss.set("orvel.pushToken", "token");
  await ss.set("orvel.pushToken.confirmed", "token");
  await unregisterPushForActiveIdentity();
  expect(await ss.get("orvel.pushToken.confirmed")).toBe("token");

  const { socket } = logInToFakeRelay();
  await unregisterPushForActiveIdentity();
  expect(socket.payloadOf("push:unregister")).toEqual({ token: "token", platform: "android" });
  expect(await ss.get("orvel.pushToken.confirmed")).toBeNull();
  expect(await ss.get("orvel.pushToken")).toBe("token");

  // The token itself is still stored, so it is sent once more, but now no answer comes: only the
  // time limit can end the call.
  socket.acknowledge = () => undefined;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const withdrawn = unregisterPushForActiveIdentity();
  await vi.advanceTimersByTimeAsync(3_000);
  await withdrawn;
});
