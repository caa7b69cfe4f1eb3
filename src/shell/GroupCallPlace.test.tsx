/*
 * Checks by measured positions that GroupCallPlace keeps the hang-up button clear of the bottom
 * inset.
 */
import { render, screen } from "@testing-library/react";
import { View } from "react-native";
import { expect, test, vi } from "vitest";
import { ThemeProvider } from "@/theme";
import { GroupCallPlace } from "./GroupCallPlace";

// The inset is given here, so the result doesn't depend on where the test runs.
vi.mock("react-native-safe-area-context", () => ({ useSafeAreaInsets: () => ({ bottom: 48 }) }));

/** The phone's buttons, and the room below the page's own. */
const ROOM = 48 + 24;

test("the buttons of a group's call stand above those of the phone", () => {
  render(
    <View testID="screen" style={{ height: 600 }}>
      <GroupCallPlace onClose={() => {}} />
    </View>,
    { wrapper: ThemeProvider },
  );
  // Measured from the top of the window, so a smaller number is higher up. In a screen of 600 the
  // button has to end at 528 or above: 600 - (48 + 24).
  const bottomOf = (view: HTMLElement) => view.getBoundingClientRect().bottom;
  const button = bottomOf(screen.getByRole("button", { name: "Hang up group call" }));
  expect(button).toBeLessThanOrEqual(bottomOf(screen.getByTestId("screen")) - ROOM);
});
