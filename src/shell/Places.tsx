/*
 * Draws the tabs and, above them, the stack of pages, each in a Layer that stays mounted while it
 * is covered. The tab and the stack come from the navigation store, and changing that store is
 * what moves the user. AnimatedScreen holds the whole stack, so the slide is seen when the first
 * page opens, and further pages appear in place.
 */
import { type ReactNode, useCallback, useEffect, useState } from "react";
import { StyleSheet } from "react-native";
import Animated, {
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withTiming,
} from "react-native-reanimated";
import type { TabId } from "@/components/TabBar";
import { useTheme } from "@/theme";
import { Layer } from "./Layer";
import { useNavigation } from "./navigation";
import { targetOf } from "./routes";
import { RouteScreen, TabScreen } from "./screens";

const SLIDE_MS = 280;
const SLIDE = { duration: SLIDE_MS, easing: Easing.out(Easing.cubic) };

/**
 * Reads the store at the moment of the touch, since the last render may be older than that.
 */
const isTabOnTop = (tab: TabId): boolean => {
  const { tab: current, stack } = useNavigation.getState();
  return stack.length === 0 && tab === current;
};

/** The tabs, and the screens stacked above them. All stay as they were left. */
export function Places({ isCovered }: { isCovered: boolean }) {
  const { tab: current, stack } = useNavigation();
  const [opened, setOpened] = useState<readonly TabId[]>([current]);
  // Set while rendering, so React starts over at once with the tab in the list. A tab is mounted
  // on its first visit and then kept: from [a], going to b gives [a, b].
  if (!opened.includes(current)) setOpened([...opened, current]);
  const [isOverTabs, setOverTabs] = useState(false);
  const hasRoutes = stack.length > 0;
  // Once the stack is empty the tab has to be seen again, also beside the next page that slides
  // in.
  if (!hasRoutes && isOverTabs) setOverTabs(false);
  // Keeps its identity between renders, because a new function would restart the timer in
  // AnimatedScreen.
  const coverTabs = useCallback(() => setOverTabs(true), []);

  return (
    <>
      {opened.map((tab) => (
        <Layer
          key={tab}
          isShown={!isCovered && !hasRoutes && tab === current}
          isVisible={!isCovered && !isOverTabs && tab === current}
          isLeft={tab !== current}
          isOnTop={() => isTabOnTop(tab)}
        >
          <TabScreen tab={tab} />
        </Layer>
      ))}
      {hasRoutes ? (
        <AnimatedScreen onArrived={coverTabs}>
          {stack.map((route, place) => (
            <Layer
              comesByTap
              // biome-ignore lint/suspicious/noArrayIndexKey: a screen is where it stands in the stack
              key={`${place} ${route.name} ${targetOf(route)}`}
              isShown={!isCovered && place === stack.length - 1}
              isOnTop={() => useNavigation.getState().stack.at(-1) === route}
            >
              <RouteScreen route={route} />
            </Layer>
          ))}
        </AnimatedScreen>
      ) : null}
    </>
  );
}

/** Comes in from the side, unless the system is asked for fewer animations. */
function AnimatedScreen({ onArrived, children }: { onArrived: () => void; children: ReactNode }) {
  const { t } = useTheme();
  // A share of the width: 1 puts the pages 100% to the right, 0.5 half way, 0 in place.
  const distance = useSharedValue(1);
  useEffect(() => {
    distance.value = withTiming(0, SLIDE);
  }, [distance]);
  // Fires when the slide is due to end. Hiding the tabs earlier would leave nothing to see beside
  // the incoming page.
  useEffect(() => {
    const timer = setTimeout(onArrived, SLIDE_MS);
    return () => clearTimeout(timer);
  }, [onArrived]);
  const place = useAnimatedStyle(
    () => ({ transform: [{ translateX: `${100 * distance.value}%` }] }),
    [distance],
  );
  return (
    <Animated.View style={[StyleSheet.absoluteFill, { backgroundColor: t.bg }, place]}>
      {children}
    </Animated.View>
  );
}
