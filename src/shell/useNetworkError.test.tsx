/*
 * Checks when the user is told that the relay can't be reached, and when not. Each test renders
 * the hook, sets the connection, Tor or registration state directly in the stores, and moves fake
 * time on. The base is five seconds offline with the app in view; time away, Tor's progress, a
 * first registration and the user's wish to go on each put this off.
 */
import { act, renderHook, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { useTorConnection } from "@/net/torSettings";
import { useConnection } from "@/store/connection";
import { type PublishStatus, useIdentity } from "@/store/identity";
import { renderScreen } from "../../test/renderScreen";
import { goHome, push } from "./navigation";
import { Places } from "./Places";
import { useNetworkError } from "./useNetworkError";

// Later tests would otherwise inherit the faked clock and the mocked document.hidden.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("a connection that broke while the app was away has its time after the return", async () => {
  await renderScreen(<div />);
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(false);
  const show = (isShown: boolean) =>
    act(() => {
      // The getter has to change before the event, since the listener reads it on being called.
      hidden.mockReturnValue(!isShown);
      document.dispatchEvent(new Event("visibilitychange"));
    });
  const passes = (ms: number) => act(() => vi.advanceTimersByTime(ms));
  vi.useFakeTimers();
  const { result } = renderHook(() => useNetworkError(false));
  show(false);
  act(() => useConnection.setState({ online: false }));
  // A full minute away counts for nothing: no timer runs while the app is hidden.
  passes(60_000);
  show(true);
  // 4,900 ms and then 100 ms make up exactly the 5,000 ms of patience, counted from the return.
  passes(4_900);
  expect(result.current.hasError).toBe(false);
  passes(100);
  expect(result.current.hasError).toBe(true);
  // At the Tor settings the error is withdrawn; back home it returns after another five seconds.
  for (const isThere of [true, false]) {
    act(() => (isThere ? push({ name: "torConnection" }) : goHome())); // it can help
    passes(5_000);
    expect(result.current.hasError).toBe(!isThere);
  }
  act(() => useConnection.setState({ online: true }));
  expect(result.current.hasError).toBe(false);
});

test("nobody is told while Tor gets on, also where it loads its list without a word", async () => {
  await renderScreen(<div />);
  vi.useFakeTimers();
  const { result } = renderHook(() => useNetworkError(false));
  const passes = (ms: number) => act(() => vi.advanceTimersByTime(ms));
  const torIsAt = (progress: number) => act(() => useTorConnection.setState({ progress }));
  torIsAt(0);
  torIsAt(15);
  act(() => useConnection.setState({ online: false }));
  passes(59_000);
  // Progress shortly before the first wait ends starts a new one, so 19 more seconds pass without
  // an error.
  torIsAt(100);
  passes(19_000); // the way to the relay takes some seconds more
  expect(result.current.hasError).toBe(false);
  passes(1_000);
  // A step of its own: the end of Tor's patience has to be rendered before the hook starts its
  // five seconds.
  passes(5_000);
  expect(result.current.hasError).toBe(true);
  torIsAt(0);
  torIsAt(15); // by another way: who has been told isn't told again
  expect(result.current.hasError).toBe(true);
});

test("a Tor that begins anew all the time doesn't hold the page back, and has its time after a return", async () => {
  await renderScreen(<div />);
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(false);
  vi.useFakeTimers();
  const { result } = renderHook(() => useNetworkError(false));
  // Seven seconds after each change is longer than the hook's five, so a wait that isn't held back
  // by Tor runs out within one step.
  const torGoesTo = (progress: number) => {
    act(() => useTorConnection.setState({ progress }));
    act(() => vi.advanceTimersByTime(7_000));
  };
  const beginsAnew = () => {
    // Five rounds of three steps take 105 seconds. The values never rise above 10, so Tor only
    // repeats itself and must not hold the page back for good.
    for (let start = 0; start < 5; start++) for (const progress of [5, 10, 0]) torGoesTo(progress);
  };
  act(() => useTorConnection.setState({ progress: 100 })); // it was on before
  act(() => useTorConnection.setState({ progress: 0 }));
  act(() => useConnection.setState({ online: false }));
  torGoesTo(5);
  expect(result.current.hasError).toBe(false);
  beginsAnew();
  expect(result.current.hasError).toBe(true);
  // Away and back, with Tor falling to 0 and then reaching 5. The error is cleared, and the same
  // low values count as progress once more.
  for (const isHidden of [true, false]) {
    hidden.mockReturnValue(isHidden);
    act(() => void document.dispatchEvent(new Event("visibilitychange")));
    act(() => useTorConnection.setState({ progress: isHidden ? 0 : 5 }));
  }
  torGoesTo(10);
  expect(result.current.hasError).toBe(false);
  beginsAnew();
  expect(result.current.hasError).toBe(true);
});

test("the page is held back by the first try to register, and goes for no later one", async () => {
  await renderScreen(<div />);
  vi.useFakeTimers();
  // Set before the hook is rendered, so that it has not yet seen a finished try for this identity.
  useIdentity.setState({ publishStatus: "unknown" });
  const { result } = renderHook(() => useNetworkError(false));
  const tries = (publishStatus: PublishStatus) => {
    act(() => useIdentity.setState({ publishStatus }));
    act(() => vi.advanceTimersByTime(5_000));
  };
  act(() => useConnection.setState({ online: false }));
  tries("publishing");
  expect(result.current.hasError).toBe(false);
  // "failed" marks the identity as tried. The "publishing" after it is then treated as a failure
  // too, and the page stays.
  for (const next of ["failed", "publishing", "failed"] as const) {
    tries(next);
    expect(result.current.hasError).toBe(true);
  }
});

test("who has asked for another try goes on without a network, until it has been back", async () => {
  await renderScreen(<Places isCovered={false} />);
  vi.useFakeTimers();
  const { result } = renderHook(() => useNetworkError(false));
  const waits = () => act(() => vi.advanceTimersByTime(60_000));
  const connects = (online: boolean) => act(() => useConnection.setState({ online }));
  const chatsSayOffline = () => screen.queryByTestId("offline-banner") !== null;
  connects(false);
  // Being offline alone doesn't bring up the banner; it appears only once the user has chosen to
  // go on.
  expect(chatsSayOffline()).toBe(false);
  waits();
  expect(result.current.hasError).toBe(true);
  act(() => result.current.goOn());
  waits();
  expect(result.current.hasError).toBe(false);
  expect(chatsSayOffline()).toBe(true);
  connects(true);
  expect(chatsSayOffline()).toBe(false);
  // The connection in between has ended going on without a network, so a new loss is told again.
  connects(false);
  waits();
  expect(result.current.hasError).toBe(true);
});
