import { useEffect, useState } from "react";
import { create } from "zustand";
import { appState } from "@/platform/appState";
import { forgetPicking } from "@/platform/pickers/picking";

const useWindows = create<{ open: symbol | null }>()(() => ({ open: null }));

/**
 * Whether the app is to be drawn in the window that asks. Android makes it anew while the app runs,
 * and closes the old one after the new one is there: only one holds what belongs to the app. What is
 * said to a window before it is on screen gets lost.
 */
export function useOpenWindow(): boolean {
  const [own] = useState(() => Symbol("window"));
  useEffect(() => {
    const open = () => {
      forgetPicking();
      useWindows.setState({ open: own });
    };
    if (appState.current() === "active") return open();
    const stop = appState.onChange((status) => {
      if (status !== "active") return;
      stop();
      open();
    });
    return stop;
  }, [own]);
  return useWindows(({ open }) => open === own);
}
