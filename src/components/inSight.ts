import { createContext, useContext, useEffect, useState } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import { useIsShown } from "./shown";

/**
 * Which rows of a list are on the screen. What needs much memory, or one of the phone's few decoders,
 * lives only there. Each list has its own, as another one may lie over it.
 */
type Sight = StoreApi<{ holds: (key: string) => boolean }>;

/** Outside of lists everything counts as seen. */
export const SightContext = createContext<Sight>(createStore(() => ({ holds: () => true })));

interface Viewable {
  viewableItems: readonly { key: string }[];
}

/** `follow` is for the `onViewableItemsChanged` of a list, and `sight` for the context around it. */
export function useSight(): { sight: Sight; follow: (change: Viewable) => void } {
  const [own] = useState(() => {
    const sight: Sight = createStore(() => ({ holds: () => false }));
    const follow = ({ viewableItems }: Viewable) => {
      const keys = new Set(viewableItems.map(({ key }) => key));
      sight.setState({ holds: (key) => keys.has(key) });
    };
    return { sight, follow };
  });
  return own;
}

const covers = createStore(() => ({ count: 0 }));

/** For what hides the whole app while it is open: a film below would be heard, also in a voice note. */
export function useCoversLists(isOpen = true): void {
  useEffect(() => {
    if (!isOpen) return;
    const add = (more: number) => covers.setState(({ count }) => ({ count: count + more }));
    add(1);
    return () => add(-1);
  }, [isOpen]);
}

/** What a swipe carries past the screen isn't looked at, and a new row may move the others for a moment. */
const LOOK_MS = 250;

/** Whether somebody looks at the row with this key. */
export function useIsInSight(key: string): boolean {
  const isOnScreen = useStore(useContext(SightContext), ({ holds }) => holds(key));
  const [isLookedAt, setLookedAt] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLookedAt(isOnScreen), LOOK_MS);
    return () => clearTimeout(timer);
  }, [isOnScreen]);
  const isCovered = useStore(covers, ({ count }) => count > 0);
  return useIsShown() && isLookedAt && !isCovered;
}
