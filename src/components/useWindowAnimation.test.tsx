/*
 * Checks that a change of the reduced motion setting during an open window counts only from the
 * next opening.
 */
import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useWindowAnimation } from "./useWindowAnimation";

/**
 * Hoisted because vi.mock is moved above the imports, and its factory refers to this object.
 */
const system = vi.hoisted(() => ({ reducesMotion: false }));
vi.mock("@/theme", () => ({ useReduceMotion: () => system.reducesMotion }));

test("a window that is open keeps its animation, or it would come to lie over the lock", () => {
  const { result, rerender } = renderHook((isOpen) => useWindowAnimation("slide", isOpen), {
    initialProps: true,
  });
  system.reducesMotion = true;
  rerender(true);
  expect(result.current).toBe("slide");
  rerender(false);
  rerender(true);
  expect(result.current).toBe("none");
});
