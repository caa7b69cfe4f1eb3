import { useEffect, useState } from "react";
import { joinWantedCall, useWantedCall } from "@/calls/group";
import { appState } from "@/platform/appState";

/**
 * Joins the group's call that was tapped in a notification, once nothing lies over the app. A tap can
 * come just before the return to the app, and the lock with it.
 */
export function useTappedCall(isOpen: boolean): void {
  const [isActive, setActive] = useState(() => appState.current() === "active");
  useEffect(() => appState.onChange((status) => setActive(status === "active")), []);
  const isWanted = useWantedCall(({ call }) => call !== null);
  useEffect(() => {
    if (isOpen && isActive && isWanted) joinWantedCall();
  }, [isOpen, isActive, isWanted]);
}
