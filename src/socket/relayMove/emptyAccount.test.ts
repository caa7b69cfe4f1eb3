import { expect, onTestFinished, test, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { sealed } from "../../../relay/testClient";
import { FakeSocket } from "../../../test/fakeSocket";
import { emptyAccount } from "./emptyAccount";

vi.mock("@/net/torSocket", async () => ({
  TorSioSocket: (await import("../../../test/fakeSocket")).FakeSocket,
}));
vi.mock("../receiving/intake", () => ({ handleIncomingV2: () => new Promise(() => {}) }));

test("a relay that never lets us in is dialled for less than a minute, and mail has longer", async () => {
  await vault.unlock("self");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const isOpenAfterMinute = async (come: (socket: FakeSocket) => void) => {
    void emptyAccount("http://old.onion", createIdentity());
    const socket = FakeSocket.newest;
    come(socket);
    await vi.advanceTimersByTimeAsync(60_000);
    return !socket.isClosed;
  };
  expect(await isOpenAfterMinute(() => {})).toBe(false);
  const bringMail = (socket: FakeSocket) => {
    socket.come("auth:ok");
    socket.come("envelope:v2", sealed("1", "somebody"));
  };
  expect(await isOpenAfterMinute(bringMail)).toBe(true);
});
