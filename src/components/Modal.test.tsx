/*
 * Checks that `useIsInSight` turns false only below a window that is both visible and opaque.
 */
import { render, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useIsInSight } from "./inSight";
import { Modal } from "./Modal";

test("a film stops below a window that hides it, and goes on once that has closed", async () => {
  const { result: plays } = renderHook(() => useIsInSight("film"));
  // The hook needn't say true at once.
  await expect.poll(() => plays.current).toBe(true);
  const { rerender } = render(<Modal transparent />);
  expect(plays.current).toBe(true);
  // Without props the window is visible and not transparent.
  rerender(<Modal />);
  expect(plays.current).toBe(false);
  rerender(<Modal visible={false} />);
  expect(plays.current).toBe(true);
});
