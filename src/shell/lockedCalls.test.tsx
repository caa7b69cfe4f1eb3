/*
 * Checks that nothing tapped outside the app turns on the microphone behind the lock, and what
 * becomes of such a tap later. Each test starts with the shell locked and a group's call going on;
 * the spy on webrtc.capture stands for the microphone. Taps go in through takePress or openLink,
 * then the app is unlocked with the PIN or the decoy's, and the spy tells whether the call was
 * joined or forgotten.
 */
import { act, waitFor } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { saveGroup } from "@/db/local";
import type { NotificationData } from "@/notifications/push/data";
import { takePress } from "@/notifications/push/presses";
import { pause } from "@/platform/time/pause";
import { webrtc } from "@/platform/webrtc";
import { setLoggedIn, setRelaySocket } from "@/socket/relaySocket";
import { useActiveCalls } from "@/store/activeCalls";
import { useCall } from "@/store/call";
import { useGroupCall } from "@/store/groupCall";
import { usePreferences } from "@/store/preferences";
import { buildInviteLink } from "@/utils/channelInvite";
import { FakeSocket } from "../../test/fakeSocket";
import { DECOY_PIN, leaveAndReturn, PIN, renderLocked, unlock } from "../../test/lockedShell";
import { addPerson } from "../../test/renderScreen";
import { openLink } from "./links";
import { goHome } from "./navigation";

const GROUP_ID = "group_1";
/**
 * With satisfies the shape is checked but callId keeps its own type, so it can be passed on as a
 * string below.
 */
const RING = { type: "call", callId: "call 1" } satisfies NotificationData;
const GROUP_CALL: NotificationData = {
  type: "group_call_channel",
  groupId: GROUP_ID,
  callId: "call 2",
  isGroup: true,
};

let capture: ReturnType<typeof vi.spyOn>;
let benId: string;

/** The group talks while the app asks for its PIN. */
beforeEach(async () => {
  // Spying again on the same method gives the same spy, so the calls of the test before have to be
  // cleared.
  capture = vi.spyOn(webrtc, "capture").mockClear();
  useCall.getState().reset();
  useGroupCall.getState().reset();
  await renderLocked(async ({ orvelId }) => {
    benId = (await addPerson("Ben")).orvelId;
    await saveGroup({ id: GROUP_ID, name: "Friends", members: [orvelId, benId], createdAt: 1 });
    // With a socket and a login, a missing connection can't be the reason why the microphone stays
    // off.
    setRelaySocket(new FakeSocket("", {}).asSocket());
    setLoggedIn(true);
    const call = { callId: "call 2", groupId: GROUP_ID, initiator: benId, participants: [benId] };
    useActiveCalls.getState().upsert({ ...call, lastHeartbeat: Date.now() });
  });
});

/** Ben rings, too. */
function pressOfCall(button: string | null) {
  // The call has to be in the store before the press that refers to it.
  useCall.getState().startIncoming(benId, RING.callId, "audio", "offer");
  return press({ ...RING, fromOrvelId: benId }, button);
}

const press = (data: NotificationData, button: string | null = null) =>
  takePress({ notificationId: "1", data, button });

const invite = buildInviteLink({
  channelId: "AAAAAAAAAAAAAAAAAAAAAA==",
  channelEd25519Pub: new Uint8Array(32),
  capability: new Uint8Array(32),
  approvalGated: false,
});

test.each<[string, () => unknown]>([
  ["the notification of a group's call", () => press(GROUP_CALL)],
  ["its button", () => press(GROUP_CALL, "JOIN_GROUPCALL")],
  ["the notification of a call", () => pressOfCall(null)],
  ["its button", () => pressOfCall("ACCEPT_CALL")],
  ["a notification that has woken the app", () => press({ kind: "call_wakeup" })],
  ["a link to a group", () => openLink("corvane://group/v1/group_1")],
  ["a link to a channel", () => openLink(invite)],
  ["a link to a person", () => openLink(`corvane://v1/${benId}`)],
])("%s opens no microphone behind the lock", async (_what, open) => {
  await act(async () => void (await open()));
  // A join goes through several asynchronous steps. Without this time the check would come too
  // early and pass even if the microphone were about to open.
  await act(() => pause(100));
  expect(capture).not.toHaveBeenCalled();
});

/**
 * The two ends of a tap. The first can wait for the call to capture; the second has to let time
 * pass, as there is no event to wait for when nothing happens.
 */
const comesTo = {
  joined: () => waitFor(() => expect(capture).toHaveBeenCalledOnce()),
  forgotten: async () => {
    await act(() => pause(100));
    expect(capture).not.toHaveBeenCalled();
  },
};

test.each([
  [PIN, "joined"],
  [DECOY_PIN, "forgotten"],
] as const)(
  "a group's call that was tapped behind the lock: %s, and it is %s",
  async (pin, outcome) => {
    await act(() => press(GROUP_CALL));
    await act(() => pause(100));
    // Both rows are the same up to here, so the PIN alone decides whether the call is joined.
    await unlock(pin);
    await comesTo[outcome]();
  },
);

test.each([
  [true, "joined"],
  [false, "forgotten"],
] as const)(
  "a call that the app hasn't heard of yet, with its chat left open: %s, is %s",
  async (isOpen, outcome) => {
    const { calls, remove, upsert } = useActiveCalls.getState();
    // Kept before the removal, to be announced again at the end as if the app had only now heard
    // of it.
    const call = calls[GROUP_ID];
    remove(GROUP_ID);
    await unlock(PIN);
    await act(() => press(GROUP_CALL));
    // The press has opened the group's chat. Leaving it before the call is known gives up the wish
    // to join, so the later upsert starts nothing.
    if (!isOpen) act(goHome);
    await act(() => pause(100));
    expect(capture).not.toHaveBeenCalled();
    act(() => call && upsert(call));
    await comesTo[outcome]();
  },
);

test("a tap that comes just before the return, and with it the lock, waits too", async () => {
  await unlock(PIN);
  // The press is made within leaveAndReturn, after the app was unlocked and before the lock is
  // back.
  await leaveAndReturn(() => press(GROUP_CALL));
  await act(() => pause(100));
  expect(capture).not.toHaveBeenCalled();
});

test("a call that is accepted in its notification just before the return waits for the PIN", async () => {
  // Read from the store with each call, since a value taken once would never change.
  const chosen = () => useCall.getState().pendingAction;
  await usePreferences.getState().set("hideRecents", false); // else nothing is drawn while the app is away
  await unlock(PIN);
  await leaveAndReturn(() => pressOfCall("ACCEPT_CALL"));
  // The choice is still there behind the lock. It's taken up only after the PIN, when
  // pendingAction becomes null.
  expect(chosen()).toBe("accept");
  await unlock(PIN);
  await waitFor(() => expect(chosen()).toBeNull());
});
