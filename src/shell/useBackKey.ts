/*
 * Gives each press of the back key to the first that can use it: a step of the onboarding, a page
 * within the open screen, the navigation stack or tab, and last the system. The choice between
 * these is made by resolveBackPress from the state at the moment of the press.
 */
import { useEffect, useRef } from "react";
import { takeBackStep } from "@/components/backSteps";
import { backKey } from "@/platform/backKey";
import { resolveBackPress } from "./backPress";
import { isCallScreen } from "./callScreens";
import type { FullScreen } from "./fullScreen";
import { pop, selectTab, useNavigation } from "./navigation";

const LEFT_TO_THE_SYSTEM: ReadonlySet<FullScreen | null> = new Set<FullScreen>([
  "lock",
  "updateRequired",
  "networkError",
]);

/** Nothing else listens to the back key; an open sheet or dialog hears it before. */
export function useBackKey(screen: FullScreen | null): void {
  // The listener is registered once, so it reads the current screen from this ref; the plain
  // argument would stay that of the first render.
  const current = useRef(screen);
  useEffect(() => {
    current.current = screen;
  }, [screen]);
  useEffect(
    () =>
      backKey.onPress(() => {
        if (current.current === "onboarding" && takeBackStep()) return true;
        const { tab, stack, isArchiveOpen } = useNavigation.getState();
        const outcome = resolveBackPress({
          swallow: isCallScreen(current.current),
          blockNav: LEFT_TO_THE_SYSTEM.has(current.current),
          stackLen: stack.length,
          topName: stack.at(-1)?.name,
          tab,
          isArchiveOpen,
        });
        const leadsBack = outcome === "pop" || outcome === "home";
        // Asked only when the press would lead back, so that a swallowed press during a call uses
        // up no step.
        if (leadsBack && takeBackStep()) return true; // a page of the screen's own
        if (outcome === "pop") pop();
        else if (outcome === "home") selectTab("home");
        // True means the press has been dealt with; false leaves it to the system.
        return outcome !== "system";
      }),
    [],
  );
}
