/*
 * Checks which palette ThemeProvider hands to useTheme, and what it stores when the user chooses
 * one. The phone's scheme and the preferences' set function are replaced, so a test can switch the
 * first and read the calls of the second. Each test starts with a light phone, a stored dark
 * palette and auto mode off.
 */
import { act, renderHook } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { changeDecoy, getOrCreateDecoyBlob } from "@/db/decoyData";
import { usePreferences } from "@/store/preferences";
import { VAULT_DARK, VAULT_LIGHT } from "./palettes";
import { ThemeProvider } from "./ThemeProvider";
import { useTheme } from "./useTheme";

/**
 * Hoisted because vi.mock is moved to the top of the file, and its factory uses this object.
 */
const system = vi.hoisted(() => ({ scheme: "light" as "light" | "dark" | null }));
vi.mock("react-native", async (original) => ({
  ...(await original<object>()),
  useColorScheme: () => system.scheme,
}));

const set = vi.fn(async () => {});
const show = () => renderHook(() => useTheme(), { wrapper: ThemeProvider });

beforeEach(() => {
  system.scheme = "light";
  set.mockClear();
  usePreferences.setState({ hydrated: true, themeDark: true, themeAutoMode: false, set });
});

test("the dark palette shows until the stored choice is known", () => {
  usePreferences.setState({ hydrated: false, themeDark: false });
  const { result } = show();
  expect(result.current.t).toBe(VAULT_DARK);
  act(() => usePreferences.setState({ hydrated: true }));
  expect(result.current.t).toBe(VAULT_LIGHT);
  // Once the stored choice has been taken over, a later change of the preference doesn't alter
  // what shows.
  act(() => usePreferences.setState({ themeDark: true })); // a restored backup
  expect(result.current.t).toBe(VAULT_LIGHT);
});

test("the decoy has a palette of its own, and the user's comes back after it", async () => {
  await getOrCreateDecoyBlob();
  // Light for the decoy and dark for the user, so the palette tells whose choice is in force.
  await changeDecoy("preferences", { themeDark: false });
  const { result } = show();
  expect(result.current.t).toBe(VAULT_DARK);
  await act(() => usePreferences.getState().setDuress(true));
  expect(result.current.t).toBe(VAULT_LIGHT);
  await act(() => usePreferences.getState().setDuress(false));
  expect(result.current.t).toBe(VAULT_DARK);
});

test("auto mode follows the phone, dark where it says nothing", () => {
  usePreferences.setState({ themeAutoMode: true });
  const { result, rerender } = show();
  expect(result.current.dark).toBe(false);
  system.scheme = null;
  // Changing the mocked scheme notifies nobody; only a new render reads it.
  rerender();
  expect(result.current.dark).toBe(true);
});

test("choosing a palette ends auto mode, and both are stored in order", async () => {
  usePreferences.setState({ themeAutoMode: true });
  const { result } = show();
  // Toggling starts from what shows. The phone is light, so it goes to dark, although the stored
  // palette is dark already.
  await act(async () => result.current.toggle());
  expect(result.current).toMatchObject({ dark: true, autoMode: false });
  expect(set.mock.calls).toEqual([
    ["themeDark", true],
    ["themeAutoMode", false],
  ]);
});

test("auto mode leaves the stored palette alone", async () => {
  const { result } = show();
  await act(async () => result.current.setAutoMode(true));
  // The light phone decides now, while the stored dark palette isn't written again.
  expect(result.current).toMatchObject({ dark: false, autoMode: true });
  expect(set.mock.calls).toEqual([["themeAutoMode", true]]);
});

test("consumers aren't redrawn for other preferences", () => {
  const { result } = show();
  const before = result.current;
  act(() => usePreferences.setState({ readReceipts: true, themeDark: false }));
  // Compares the object itself: a new one with equal fields would redraw every consumer.
  expect(result.current).toBe(before);
});
