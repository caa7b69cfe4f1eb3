/*
 * Checks how far a sheet and a dialog are lifted when the keyboard opens, grows, closes or floats.
 * Each position is compared with one measured earlier in the same run, so the window's height
 * doesn't matter.
 */
import { act, render, screen } from "@testing-library/react";
import { type EmitterSubscription, Keyboard, type KeyboardEvent, View } from "react-native";
import { expect, test, vi } from "vitest";
import { VAULT_DARK as t } from "@/theme";
import { Phone } from "../../test/renderScreen";
import { BottomSheet } from "./BottomSheet";
import { OverlayModal } from "./OverlayModal";

const none = () => {};

/** Tells what Android does: a height without the navigation bar. */
function fakeKeyboard(): (height: number | "hidden") => void {
  // Holds one listener for each event name: a later subscription to the same name replaces the
  // earlier one.
  const listeners = new Map<string, (event: KeyboardEvent) => void>();
  vi.spyOn(Keyboard, "addListener").mockImplementation((name, listener) => {
    listeners.set(name, listener);
    return { remove: none } as EmitterSubscription;
  });
  return (height) => {
    const event = { endCoordinates: { height: height === "hidden" ? 0 : height } } as KeyboardEvent;
    act(() => listeners.get(height === "hidden" ? "keyboardDidHide" : "keyboardDidShow")?.(event));
  };
}

test("sheets and dialogs rise by what the keyboard covers, also those that open above it", () => {
  const turn = fakeKeyboard();
  const end = (id: string) => screen.getByTestId(id).getBoundingClientRect().bottom;
  const sheet = (
    <BottomSheet t={t} visible title="Sheet" onClose={none}>
      <View testID="sheet" style={{ height: 50 }} />
    </BottomSheet>
  );
  const dialog = (
    <OverlayModal visible onClose={none}>
      <View testID="dialog" style={{ height: "100%" }} />
    </OverlayModal>
  );
  const { rerender } = render(sheet, { wrapper: Phone });
  const before = end("sheet");
  turn(200);
  expect(end("sheet")).toBe(before - 200);
  turn(260); // with a row of suggestions
  expect(end("sheet")).toBe(before - 260);
  turn(200);

  // The dialog mounts while the keyboard is already open and hears no event of its own. It was
  // measured 200 high, so closing has to move it down by 200.
  rerender(
    <>
      {sheet}
      {dialog}
    </>,
  );
  const above = end("dialog");
  turn("hidden");
  expect([end("sheet"), end("dialog")]).toEqual([before, above + 200]);
  // A height below zero counts as no room at all, so both stay where a closed keyboard leaves
  // them.
  turn(-16); // it floats
  expect([end("sheet"), end("dialog")]).toEqual([before, above + 200]);
});
