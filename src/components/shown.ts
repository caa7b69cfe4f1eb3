import { createContext, useContext, useEffect, useRef, useState } from "react";
import type { StoreApi, UseBoundStore } from "zustand";
import { appState } from "@/platform/appState";
import type { AppStateStatus } from "@/platform/appState/types";

/**
 * Whether a screen can be seen. One that is covered keeps what was typed in it, but doesn't count as
 * open: what it does when it opens depends on this, and is done again when it comes back.
 */
export const ShownContext = createContext(true);

export const useIsShown = (): boolean => useContext(ShownContext);

/**
 * Whether somebody can look at it: it is shown, and the app in front. A return counts once it has been
 * drawn, and with it the lock that it may bring.
 */
export function useIsSeen(): boolean {
  const isShown = useIsShown();
  const [isInFront, setInFront] = useState(() => appState.current() === "active");
  useEffect(() => {
    const follow = (status: AppStateStatus) => setInFront(status === "active");
    follow(appState.current());
    return appState.onChange(follow);
  }, []);
  return isShown && isInFront;
}

/**
 * What a screen shows of a store. While it is covered it keeps what it had, and isn't drawn anew with
 * every change; it has the present state as soon as it comes back.
 */
export function useShown<State, Value>(
  useStore: UseBoundStore<StoreApi<State>>,
  select: (state: State) => Value,
): Value {
  const isShown = useIsShown();
  const last = useRef<{ value: Value } | null>(null);
  const value = useStore((state) =>
    isShown || !last.current ? select(state) : last.current.value,
  );
  useEffect(() => {
    last.current = { value };
  }, [value]);
  return value;
}
