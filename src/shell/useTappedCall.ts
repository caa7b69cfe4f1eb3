import { useEffect, useState } from "react";
import { forgetWantedCall, joinWantedCall, useWantedCall } from "@/calls/group";
import { appState } from "@/platform/appState";
import { useNavigation } from "./navigation";
import { targetOf } from "./routes";

/**
 * Joins the group's call that was tapped in a notification, once nothing lies over the app. A tap can
 * come just before the return to the app, and the lock with it. Whoever leaves the group's chat, which
 * the tap has opened, doesn't wait for the call any more.
 */
export function useTappedCall(isOpen: boolean): void {
  const [isActive, setActive] = useState(() => appState.current() === "active");
  useEffect(() => appState.onChange((status) => setActive(status === "active")), []);
  const groupId = useWantedCall(({ call }) => call?.groupId);
  useEffect(() => {
    if (!isOpen || !isActive || !groupId) return;
    const stopWaiting = joinWantedCall();
    const stopListening = useNavigation.subscribe(({ stack }) => {
      if (!stack.some((route) => targetOf(route) === groupId)) forgetWantedCall();
    });
    return () => {
      stopWaiting();
      stopListening();
    };
  }, [isOpen, isActive, groupId]);
}
