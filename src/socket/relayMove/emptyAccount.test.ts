/*
 * Drives one visit to a relay that was left, through a fake socket and fake time. The tests play
 * the relay's part by sending events and answering requests, then look at whether the visit has
 * ended and with what result.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { sealed } from "../../../relay/testClient";
import { FakeSocket } from "../../../test/fakeSocket";
import { handleIncomingV2 } from "../receiving/intake";
import { emptyAccount } from "./emptyAccount";

vi.mock("@/net/torSocket", async () => ({
  TorSioSocket: (await import("../../../test/fakeSocket")).FakeSocket,
}));
// Never settles unless a test says otherwise: the envelope stays in hand, so the visit can't ask
// for the rest and end early.
vi.mock("../receiving/intake", () => ({ handleIncomingV2: vi.fn(() => new Promise(() => {})) }));

beforeAll(() => vault.unlock("self"));
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] }));
afterEach(() => void vi.useRealTimers());

test("a relay that never lets us in is dialled for less than a minute, and mail has longer", async () => {
  const isOpenAfterMinute = async (come: (socket: FakeSocket) => void) => {
    void emptyAccount("http://old.onion", createIdentity());
    const socket = FakeSocket.newest;
    come(socket);
    await vi.advanceTimersByTimeAsync(60_000);
    return !socket.isClosed;
  };
  // Without a login the limit of 45 seconds ends it; "auth:ok" replaces that by 180 seconds.
  expect(await isOpenAfterMinute(() => {})).toBe(false);
  const bringMail = (socket: FakeSocket) => {
    socket.come("auth:ok");
    socket.come("envelope:v2", sealed("1", "somebody"));
  };
  expect(await isOpenAfterMinute(bringMail)).toBe(true);
});

// Each entry answers one request. Mail that comes before an answer makes the visit ask once more,
// so only an answer without new mail, and five quiet seconds after it, mean empty.
test.each<[answers: ("mail first" | "nothing more")[], isEmpty: boolean]>([
  [[], false], // slow, or cut off: mail may be on its way
  [["nothing more"], true],
  [["mail first"], false],
  [["mail first", "nothing more"], true],
])("a relay that answers %j has no mail left: %s", async (answers, isEmpty) => {
  vi.mocked(handleIncomingV2).mockResolvedValueOnce("persisted");
  const visit = emptyAccount("http://old.onion", createIdentity());
  const socket = FakeSocket.newest;
  socket.acknowledge = () => {
    const answer = answers.shift();
    if (answer === "mail first") socket.come("envelope:v2", sealed("1", "somebody"));
    return answer && { ok: true, devices: [] };
  };
  socket.come("auth:ok");
  // Longer than the visit's limit of 180 seconds, so that a visit without an answer has ended too.
  await vi.advanceTimersByTimeAsync(200_000);
  expect(await visit).toBe(isEmpty);
});
