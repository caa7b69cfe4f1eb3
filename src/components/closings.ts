import { useLayoutEffect } from "react";
import { create } from "zustand";

/** The second tap of a double tap comes sooner, and so does one that was meant for what is gone. */
const LATE_TAPS_MS = 300;

const useClosings = create<{ isRecent: boolean }>()(() => ({ isRecent: false }));
let end: ReturnType<typeof setTimeout> | undefined;

function noteClosing(): void {
  clearTimeout(end);
  end = setTimeout(() => useClosings.setState({ isRecent: false }), LATE_TAPS_MS);
  useClosings.setState({ isRecent: true });
}

/**
 * For whatever leaves the user with what lay below it: tells when it closes, or goes. That counts from
 * the moment in which it is drawn, not from the tap: on a busy phone people tap again when nothing happens.
 */
export function useClosing(isOpen = true): void {
  useLayoutEffect(() => (isOpen ? noteClosing : undefined), [isOpen]);
}

/** Whether something has closed only just now. */
export const useHasClosed = (): boolean => useClosings((s) => s.isRecent);
