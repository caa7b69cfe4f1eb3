/*
 * Tests the playing of voice notes with a stubbed player and a stubbed lookup of the file, so no
 * sound or download is needed. The number of releases shows whether a player was let go exactly
 * once. The cases cover a second note that starts, a screen that gets covered and headphones that
 * are pulled out.
 */
import { act, renderHook } from "@testing-library/react";
import type { ReactNode } from "react";
import { expect, it, vi } from "vitest";
import { ShownContext } from "@/components/shown";
import { resolveMediaDetailed } from "@/crypto/media/openedMedia";
import { audioPlayer } from "@/platform/audioPlayer";
import { headphones } from "@/platform/headphones";
import { useAudio } from "./useAudio";

vi.mock("@/crypto/media/openedMedia", { spy: true });

it("plays one voice note at a time, and none once its screen is covered", async () => {
  vi.mocked(resolveMediaDetailed).mockResolvedValue({ path: "file:///note.m4a", state: "ok" });
  const release = vi.fn();
  const playing = { release, seek: () => {}, setRate: () => {} };
  vi.spyOn(audioPlayer, "play").mockResolvedValue(playing);
  let isShown = true;
  // Reads isShown anew at each rendering, so the test can cover the screen by changing the
  // variable and rendering again.
  const wrapper = ({ children }: { children: ReactNode }) => (
    <ShownContext value={isShown}>{children}</ShownContext>
  );
  // Two separate hooks, as two bubbles would have. They know of each other only through the
  // variable in the hook's module that holds the current stop.
  const notes = ["first", "second"].map((uri) => renderHook(() => useAudio(uri), { wrapper }));
  const state = () => notes.map(({ result }) => result.current.isPlaying);

  await act(async () => notes[0]?.result.current.play());
  expect(state()).toEqual([true, false]);
  await act(async () => notes[1]?.result.current.play());
  expect(state()).toEqual([false, true]);
  expect(release).toHaveBeenCalledOnce();

  isShown = false;
  for (const { rerender } of notes) rerender();
  expect(state()).toEqual([false, false]);
  // The second release belongs to the second note. The first had already let its player go and has
  // nothing left to end.
  expect(release).toHaveBeenCalledTimes(2);
});

it("ends when the headphones come off, without having been heard to its end", async () => {
  vi.mocked(resolveMediaDetailed).mockResolvedValue({ path: "file:///note.m4a", state: "ok" });
  const release = vi.fn();
  const playing = { release, seek: () => {}, setRate: () => {} };
  vi.spyOn(audioPlayer, "play").mockResolvedValue(playing);
  const unplug = vi.spyOn(headphones, "onUnplug");
  const onFinished = vi.fn();
  const { result } = renderHook(() => useAudio("once", onFinished));
  await act(() => result.current.play());
  // Calls the listener that the hook registered last, as if the headphones had just come off.
  act(() => unplug.mock.lastCall?.[0]());
  expect(result.current.isPlaying).toBe(false);
  expect(release).toHaveBeenCalledOnce();
  // Stopping early must not count as heard, because a view-once note is deleted by this callback.
  expect(onFinished).not.toHaveBeenCalled();
});
