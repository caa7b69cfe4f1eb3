import { useEffect, useState } from "react";
import { create } from "zustand";
import { appState } from "@/platform/appState";
import { startAnew } from "@/platform/host";
import { forgetPicking } from "@/platform/pickers/picking";
import { isCallRunning } from "@/store/call";
import { isGroupCallRunning } from "@/store/groupCall";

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
      const wasAsking = forgetPicking();
      useWindows.setState({ open: own });
      // The phone's packages wait for the old window's answer for good, and ask nothing else meanwhile.
      const isStuck = wasAsking && !isCallRunning() && !isGroupCallRunning();
      if (isStuck) void startAnew().catch(() => {});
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
