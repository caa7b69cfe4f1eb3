import { expect, test, vi } from "vitest";
import { FakeSocket } from "../../test/fakeSocket";
import { dispatchSealedCallSignal, onCallSignal } from "./signalRouter";

test("a signal counts only as long as it can be taken", async () => {
  const hangUp = vi.fn();
  onCallSignal(new FakeSocket("", {}).asSocket(), "call:hangup:v2", hangUp);
  const dispatch = (callId: string, expiresAt: number | null) =>
    dispatchSealedCallSignal(
      "ben",
      JSON.stringify({ event: "call:hangup:v2", msg: { callId } }),
      expiresAt,
    );
  await dispatch("late", Date.now() - 1);
  await dispatch("now", Date.now() + 60_000);
  await dispatch("whenever", null);
  expect(hangUp.mock.calls).toEqual([
    [{ callId: "now" }, "ben"],
    [{ callId: "whenever" }, "ben"],
  ]);
});
