import { expect, test, vi } from "vitest";
import { FakeSocket } from "../../test/fakeSocket";
import { CALL_SIGNAL_EVENTS, dispatchSealedCallSignal, onCallSignal } from "./signalRouter";

const idOf = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;

test("a signal counts only as long as it can be taken", async () => {
  const hangUp = vi.fn();
  onCallSignal(new FakeSocket("", {}).asSocket(), "call:hangup:v2", hangUp);
  const dispatch = (callId: string, expiresAt: number | null) =>
    dispatchSealedCallSignal(
      "ben",
      JSON.stringify({ event: "call:hangup:v2", msg: { callId } }),
      expiresAt,
    );
  await dispatch(idOf(1), Date.now() - 1);
  await dispatch(idOf(2), Date.now() + 60_000);
  await dispatch(idOf(3), null);
  expect(hangUp.mock.calls).toEqual([
    [{ callId: idOf(2) }, "ben"],
    [{ callId: idOf(3) }, "ben"],
  ]);
});

test("a signal of a call whose ID has another length is dropped, on both ways", async () => {
  const socket = new FakeSocket("", {});
  const take = vi.fn();
  for (const event of CALL_SIGNAL_EVENTS) {
    onCallSignal(socket.asSocket(), event, take);
    for (const callId of ["a".repeat(1_000), "", undefined]) {
      socket.come(event, { callId });
      await dispatchSealedCallSignal("ben", JSON.stringify({ event, msg: { callId } }), null);
    }
  }
  expect(take).not.toHaveBeenCalled();
});
