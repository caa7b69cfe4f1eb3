/*
 * Checks when a film must stop or lose its player: on unplugged headphones, and when its
 * surroundings are no longer shown.
 */
import { act, render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { headphones } from "@/platform/headphones";
import { ShownContext } from "./shown";
import { VideoPlayer } from "./VideoPlayer";

test("a film pauses when the headphones come off", () => {
  // It has to be watched before rendering, because the handler is registered on mount; the test
  // later calls that handler itself.
  const unplug = vi.spyOn(headphones, "onUnplug");
  render(<VideoPlayer path="data:video/mp4," />);
  const pause = vi.spyOn(HTMLMediaElement.prototype, "pause");
  act(() => unplug.mock.lastCall?.[0]());
  expect(pause).toHaveBeenCalledOnce();
});

test("a film behind the lock has no player that headphones could start", () => {
  const page = (isShown: boolean) => (
    <ShownContext value={isShown}>
      <VideoPlayer path="data:video/mp4," />
    </ShownContext>
  );
  const { container, rerender } = render(page(true));
  expect(container.querySelector("video")).not.toBeNull();
  rerender(page(false));
  expect(container.querySelector("video")).toBeNull();
});
