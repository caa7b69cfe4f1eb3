/*
 * Checks that a button which appears under the finger during a call can't be hit by a tap that was
 * meant for what stood there before. Both tests note the middle of a text on the screen, change
 * the call in its store, and ask which button lies at that same point: first at once, then until
 * one answers. The stores outlive a test, so both are reset after it.
 */
import { act, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { GroupCallBar } from "@/screens/groups/chat/GroupCallBar";
import { useActiveCalls } from "@/store/activeCalls";
import { useCall } from "@/store/call";
import { useGroupCall } from "@/store/groupCall";
import { addPerson, renderScreen } from "../../test/renderScreen";
import { CallWindow } from "./CallWindow";
import { chooseCallScreen, useCalls } from "./callScreens";

afterEach(() => {
  useCall.getState().reset();
  useGroupCall.getState().reset();
});

function Call() {
  const shown = chooseCallScreen(useCalls());
  return shown && <CallWindow screen={shown} />;
}

const call = { callId: "call 1", groupId: "group_1", initiator: null, participants: ["Ben"] };

/** The name of the button that a finger hits where that text stands now. */
function placeOf(text: string): () => string | null {
  // Measured once, while the function returned below looks at the same point anew with each call,
  // when another button may lie there.
  const { left, top, width, height } = screen.getByText(text).getBoundingClientRect();
  const [x, y] = [left + width / 2, top + height / 2];
  // elementFromPoint passes over what takes no pointer events, so null can also mean a button that
  // is drawn but can't be hit yet.
  return () =>
    document.elementFromPoint(x, y)?.closest("[role=button]")?.getAttribute("aria-label") ?? null;
}

test("the second tap on the button that takes a call doesn't hang up", async () => {
  await renderScreen(async () => {
    const { orvelId } = await addPerson("Ben");
    useCall.getState().startIncoming(orvelId, "call 1", "audio", "offer");
    return <Call />;
  });
  const hit = placeOf("ACCEPT");
  expect(hit()).toBeNull(); // what was tapped as the call came in was something else
  await waitFor(() => expect(hit()).toBe("Accept"));
  act(() => useCall.getState().setStatus("connecting"));
  // Asked right after the change, since any wait here could let the time pass in which the new
  // button must not answer.
  expect(hit()).toBeNull();
  await waitFor(() => expect(hit()).toBe("End call"));
});

test("neither does the second one on the button that joins a group's call", async () => {
  useActiveCalls.getState().upsert({ ...call, lastHeartbeat: Date.now() });
  await renderScreen(<GroupCallBar groupId={call.groupId} onExpand={() => {}} />);
  const hit = placeOf("Join");
  act(() => {
    useGroupCall.getState().startOutgoing(call.callId, call.groupId, "Friends", ["Ben"]);
    useGroupCall.getState().setStatus("connecting");
  });
  expect(hit()).toBeNull();
  await waitFor(() => expect(hit()).toBe("Hang up"));
});
