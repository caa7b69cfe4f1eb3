import { act, render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { headphones } from "@/platform/headphones";
import { VideoPlayer } from "./VideoPlayer";

test("a film pauses when the headphones come off", () => {
  const unplug = vi.spyOn(headphones, "onUnplug");
  render(<VideoPlayer path="data:video/mp4," />);
  const pause = vi.spyOn(HTMLMediaElement.prototype, "pause");
  act(() => unplug.mock.lastCall?.[0]());
  expect(pause).toHaveBeenCalledOnce();
});
