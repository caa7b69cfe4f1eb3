/*
 * Runs the bar against the app's real message and preference stores, and checks the unread counts,
 * what is announced and the profile switcher. The stores and the registered overlay outlive each
 * test, so the order matters where a value isn't reset.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { AccessibilityInfo, Text } from "react-native";
import { beforeEach, expect, test, vi } from "vitest";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { VAULT_DARK } from "@/theme";
import { type ProfileSwitchOverlayProps, registerProfileSwitchOverlay } from "./profileSwitcher";
import { TabBar } from "./TabBar";

// Spares the tests a provider for the insets.
vi.mock("react-native-safe-area-context", () => ({ useSafeAreaInsets: () => ({ bottom: 0 }) }));

/**
 * Its text is there only while the switcher is visible, so finding "New profile" means that it is
 * open.
 */
function Overlay({ visible, onCreateProfile }: ProfileSwitchOverlayProps) {
  if (!visible) return null;
  return <Text onPress={onCreateProfile}>New profile</Text>;
}
registerProfileSwitchOverlay(Overlay);

const onChange = vi.fn();
const onCreateProfile = vi.fn();
const bar = () => (
  <TabBar t={VAULT_DARK} current="home" onChange={onChange} onCreateProfile={onCreateProfile} />
);

// Unread counts aren't reset here, so a later test finds the first tab by a pattern that fits with
// or without a number.
beforeEach(() => {
  vi.clearAllMocks();
  usePreferences.setState({ duressActive: false });
});

test("unread messages are counted by kind of chat", () => {
  useMessages.setState({ unreadCounts: { group_1: 3, alice: 2, bob: 0 } });
  render(bar());
  expect(screen.getByRole("tab", { name: "CHATS, 2" })).toBeTruthy();
  expect(screen.getByRole("tab", { name: "COMMUNITIES, 3" })).toBeTruthy();
  // 90 + 60 = 150, which is over 99. The new counts replace the old ones whole, so `group_1` is
  // gone too.
  act(() => useMessages.setState({ unreadCounts: { alice: 90, bob: 60 } }));
  expect(screen.getByRole("tab", { name: "CHATS, 99+" })).toBeTruthy();
  fireEvent.click(screen.getByRole("tab", { name: "CHATS, 99+" }));
  expect(onChange).toHaveBeenCalledExactlyOnceWith("home");
});

test("a screen reader hears which page comes", () => {
  const announce = vi.spyOn(AccessibilityInfo, "announceForAccessibility");
  render(bar());
  fireEvent.click(screen.getByRole("tab", { name: /CHATS/ }));
  expect(announce).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole("tab", { name: "PRIVACY" }));
  expect(announce).toHaveBeenCalledExactlyOnceWith("PRIVACY");
});

/**
 * Waits 550 ms, longer than the bar's 450, so that the press counts as long. The click at the end
 * is what a browser sends after the button is let go; it must not change the tab as well.
 */
async function hold(name: string) {
  const tab = screen.getByRole("tab", { name });
  fireEvent.mouseDown(tab, { button: 0, buttons: 1 });
  await act(() => new Promise((resolve) => setTimeout(resolve, 550)));
  fireEvent.mouseUp(tab);
  fireEvent.click(tab);
}

test("holding the third tab opens the profile switcher, never under duress", async () => {
  render(bar());
  await hold("PRIVACY");
  expect(onChange).not.toHaveBeenCalled();
  fireEvent.click(screen.getByText("New profile"));
  expect(onCreateProfile).toHaveBeenCalledOnce();

  await hold("PRIVACY");
  // Duress closes a switcher that is already open, and a new hold doesn't open it. Once duress
  // ends it must stay closed until the next hold.
  act(() => usePreferences.setState({ duressActive: true }));
  expect(screen.queryByText("New profile")).toBeNull();
  await hold("PRIVACY");
  expect(screen.queryByText("New profile")).toBeNull();
  act(() => usePreferences.setState({ duressActive: false }));
  expect(screen.queryByText("New profile")).toBeNull();
});
