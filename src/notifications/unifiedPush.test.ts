/*
 * Checks that the relay learns the push endpoint of each mailbox, that the distributor keeps no
 * registrations beyond those, and when the app suggests a distributor at all. A fake socket
 * records what the relay would get, while the module of the node platform plays the distributor.
 * Each test starts with "app.one" enabled and no mailbox bound.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { unifiedPush } from "@/platform/unifiedPush";
import { installDistributors } from "@/platform/unifiedPush/index.node";
import { FakeSocket } from "../../test/fakeSocket";
import {
  bindUnifiedPushEndpoint,
  disableUnifiedPush,
  enableUnifiedPush,
  instanceFor,
} from "./unifiedPush";
import { shouldSuggestUnifiedPush } from "./unifiedPushChoice";

/**
 * Holds the characters that base64 has and an instance name avoids: "+", "/" and the "=" at the
 * end.
 */
const MAILBOX = "+/abcdefghijklmnopqrsA==";
const module = unifiedPush.module();

beforeEach(async () => {
  // Takes back the replaced `getEndpoint` of the table below, which would otherwise answer in
  // later tests.
  vi.restoreAllMocks();
  installDistributors("app.one");
  // Disabling first drops the instances that the test before has left.
  await disableUnifiedPush();
  await enableUnifiedPush("app.one");
});

const bind = async (...mailboxIds: string[]) => {
  const socket = new FakeSocket("", {});
  await bindUnifiedPushEndpoint(socket.asSocket(), mailboxIds);
  return socket;
};

test("the relay hears of each mailbox's endpoint, and the distributor forgets the others", async () => {
  // After the "mb-" in front, "+" becomes "-" and "/" becomes "_", and the two "=" are gone.
  expect(instanceFor(MAILBOX)).toBe("mb--_abcdefghijklmnopqrsA");
  await bind("old");
  const socket = await bind(MAILBOX, "next");
  await vi.waitFor(() => expect(socket.sent).toHaveLength(2));
  expect(socket.payloadOf("mailbox:push:endpoint")).toMatchObject({ endpoint: expect.any(String) });
  // "old" was bound before but is missing from the second call, so its instance has been removed.
  expect(await module?.getInstances()).toEqual([instanceFor(MAILBOX), "mb-next"]);

  await disableUnifiedPush();
  expect(await module?.getInstances()).toEqual([]);
  // Once disabled, binding sends nothing, though a mailbox is given.
  expect((await bind(MAILBOX)).sent).toEqual([]);
});

test("the relay hears of each new endpoint that the distributor gives", async () => {
  const socket = await bind(MAILBOX);
  await vi.waitFor(() => expect(socket.sent).toHaveLength(1));
  // Registering the same instance again yields a new endpoint. No second bind is needed: the
  // socket of the first one hears of it, and the count goes from 1 to 2.
  await module?.register(instanceFor(MAILBOX));
  await vi.waitFor(() => expect(socket.sent).toHaveLength(2));
  const endpoint = await module?.getEndpoint(instanceFor(MAILBOX));
  expect(socket.payloadOf("mailbox:push:endpoint")).toMatchObject({ endpoint });
});

// The limit is 512 characters: 18 come before the first "x", so 494 more just fit and 495 make
// 513, one too many. An endpoint without TLS, with a space, or missing altogether isn't sent
// either.
test.each([
  [`https://p.example/${"x".repeat(494)}`, 1],
  [`https://p.example/${"x".repeat(495)}`, 0],
  ["http://p.example/x", 0],
  ["https://p.example/x y", 0],
  [undefined, 0],
])("tells the relay only of an endpoint that is one: %s", async (endpoint, count) => {
  if (module) vi.spyOn(module, "getEndpoint").mockResolvedValue(endpoint);
  expect((await bind(MAILBOX)).sent).toHaveLength(count);
});

test("suggests a distributor only where nothing else wakes the app, and once", () => {
  // The one state in which a suggestion is due. Each entry of `others` changes a single field of
  // it, which alone must be enough to prevent the suggestion.
  const state = {
    distribution: "foss",
    available: true,
    chosen: null,
    alreadyShown: false,
    duress: false,
  } as const;
  expect(shouldSuggestUnifiedPush(state)).toBe(true);
  const others = [
    { distribution: "play" },
    { available: false },
    { chosen: "app.one" },
    { alreadyShown: true },
    { duress: true },
  ] as const;
  for (const other of others) expect(shouldSuggestUnifiedPush({ ...state, ...other })).toBe(false);
});
