/*
 * Tests calls from the outside: the ringing screen, the loudspeaker button, the sounds the caller
 * hears and the rules that stop a call before it begins. The tests drive the real stores and look
 * at what appears or which callbacks run, with spies and mocks only at the edge to the platform.
 * Since the stores are shared, each test leaves its call to the reset below.
 */
import { act, fireEvent, renderHook, screen, waitFor } from "@testing-library/react";
import { AccessibilityInfo } from "react-native";
import { afterEach, expect, test, vi } from "vitest";
import { setCallAudioMode } from "@/calls/audio";
import { ring as beginRinging, useUnheardCall } from "@/calls/oneToOne";
import { appState } from "@/platform/appState";
import { notifications } from "@/platform/notifications";
import { sounds } from "@/platform/sounds";
import { pause } from "@/platform/time/pause";
import type { CallPeer } from "@/platform/webrtc/types";
import { useCall } from "@/store/call";
import { useContacts } from "@/store/contacts";
import { messagesOf, useMessages } from "@/store/messages";
import { addPerson, otherKeyOf, renderScreen } from "../../../test/renderScreen";
import { useCallSounds } from "./call/useCallSounds";
import { IncomingCallScreen } from "./IncomingCallScreen";
import { placeCall } from "./placeCall";
import { useSpeaker } from "./useSpeaker";

const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

// Without it the call of one test would still be in the store when the next one begins.
afterEach(() => useCall.getState().reset());

/** Ben calls. */
async function ring(beforeItShows = () => {}) {
  // Fresh mocks for each ringing, so calls counted in one test do not show up in another.
  const answers = { onAccept: vi.fn(), onReject: vi.fn() };
  let benId = "";
  await renderScreen(async () => {
    benId = (await addPerson("Ben")).orvelId;
    // The call must be in the store before the screen is drawn, as the screen reads its peer from
    // there. `beforeItShows` runs between the two, when there is a call but no screen yet.
    useCall.getState().startIncoming(benId, "call 1", "audio", "offer");
    beforeItShows();
    return <IncomingCallScreen {...answers} />;
  });
  return { ...answers, benId };
}

test("a quick reply goes out, and declines no call but the one it answers", async () => {
  const { onReject, benId } = await ring();
  press("REPLY");
  press("I am in a meeting");
  // A second call from the same person comes in while the reply to the first is on its way. The
  // decline that follows the reply must not hit it.
  useCall.getState().startIncoming(benId, "call 2", "audio", "offer");
  await waitFor(() =>
    expect(messagesOf(benId)(useMessages.getState())).toMatchObject([
      { body: "I am in a meeting" },
    ]),
  );
  // That something does not happen can only be seen by waiting: a late decline gets 200 ms to show
  // itself.
  await pause(200);
  expect(onReject).not.toHaveBeenCalled();
  // The counterpart: with no new call in between, the reply does decline.
  press("REPLY");
  press("What do you need?");
  await waitFor(() => expect(onReject).toHaveBeenCalledOnce());
});

test.each([
  ["call 1", 1],
  ["an earlier call", 0],
])("an answer in the notification of %s", async (callId, accepted) => {
  // The answer is stored before the screen exists, as when a notification is pressed first. The
  // screen rings for "call 1", so an answer meant for another ID must not accept it.
  const { onAccept } = await ring(() => useCall.getState().setPendingAction("accept", callId));
  expect(onAccept).toHaveBeenCalledTimes(accepted);
});

test("a call that is drawn in the background keeps its notification, and says who calls once the app is seen", async () => {
  const dismiss = vi.spyOn(notifications, "dismiss");
  const announce = vi.spyOn(AccessibilityInfo, "announceForAccessibility");
  // The app counts as being in the background until the mock is restored; the event after that
  // makes the change known.
  const current = vi.spyOn(appState, "current").mockReturnValue("background");
  await ring(beginRinging);
  await pause(300);
  expect(dismiss).not.toHaveBeenCalled();
  expect(announce).not.toHaveBeenCalled();
  current.mockRestore();
  act(() => void document.dispatchEvent(new Event("visibilitychange")));
  await waitFor(() => expect(dismiss).toHaveBeenCalledOnce());
  expect(announce).toHaveBeenCalledExactlyOnceWith("Ben");
});

test("the button of the loudspeaker knows what is on when its screen comes back", async () => {
  // Mounts the hook anew for each look, as a screen that comes back would, so the answer cannot
  // come from the state of the first mount.
  const isOn = () => renderHook(useSpeaker).result.current.isOn;
  const { result } = renderHook(useSpeaker);
  act(() => result.current.toggle());
  expect(isOn()).toBe(true);
  await setCallAudioMode(true); // the next call
  expect(isOn()).toBe(false);
});

test("the caller hears the other phone ring once it can, and also when the microphone is on", async () => {
  // Follows the mocked player: true after a start, false after a stop.
  let isHeard = false;
  vi.spyOn(sounds, "load").mockResolvedValue({
    async start() {
      isHeard = true;
    },
    async stop() {
      isHeard = false;
    },
  });
  useCall.getState().startOutgoing("Ben", "call 1", "audio");
  // Marks the call as one that the other phone has not announced yet, so there must be no
  // ringback.
  useUnheardCall.setState({ callId: "call 1" });
  renderHook(useCallSounds);
  await pause(100);
  expect(isHeard).toBe(false);
  act(() => useUnheardCall.setState({ callId: null }));
  await waitFor(() => expect(isHeard).toBe(true));
  // Set by hand, so that only a new start can make it true again.
  isHeard = false; // for the call's own sound
  // An empty object will do, for `useCallSounds` only asks whether there is a peer.
  act(() => useCall.getState().setActivePeer({} as CallPeer));
  await waitFor(() => expect(isHeard).toBe(true));
  act(() => useCall.getState().setStatus("connecting"));
  await waitFor(() => expect(isHeard).toBe(false));
});

test("nobody is called who is blocked, or whose key has changed in zero-trust mode", async () => {
  await renderScreen(async () => <></>);
  const { orvelId, ...ben } = await addPerson("Ben");
  const { setBlocked, setZeroTrust } = useContacts.getState();
  await setBlocked(orvelId, true);
  await placeCall(orvelId, "audio");
  await screen.findByText("Contact blocked");
  press("OK");
  // The block is lifted first, so that only the changed key can stop the second attempt.
  await setBlocked(orvelId, false);
  await setZeroTrust(orvelId, true);
  useContacts.setState({ changedKeys: { [orvelId]: otherKeyOf({ orvelId, ...ben }) } });
  await placeCall(orvelId, "audio");
  await screen.findByText("Zero-Trust block");
  // Neither attempt may have left a call in the store.
  expect(useCall.getState().status).toBe("idle");
});
