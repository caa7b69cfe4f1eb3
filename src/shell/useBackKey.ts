import { useEffect, useRef } from "react";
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
export function useBackKey(screen: FullScreen | null, leaveFirstRunPage?: () => void): void {
  const current = useRef(screen);
  const leave = useRef(leaveFirstRunPage);
  useEffect(() => {
    current.current = screen;
    leave.current = leaveFirstRunPage;
  }, [screen, leaveFirstRunPage]);
  useEffect(
    () =>
      backKey.onPress(() => {
        if (current.current === "onboarding" && leave.current) {
          leave.current();
          return true;
        }
        const { tab, stack, isArchiveOpen } = useNavigation.getState();
        const outcome = resolveBackPress({
          swallow: isCallScreen(current.current),
          blockNav: LEFT_TO_THE_SYSTEM.has(current.current),
          stackLen: stack.length,
          topName: stack.at(-1)?.name,
          tab,
          isArchiveOpen,
        });
        if (outcome === "pop") pop();
        else if (outcome === "home") selectTab("home");
        return outcome !== "system";
      }),
    [],
  );
}
