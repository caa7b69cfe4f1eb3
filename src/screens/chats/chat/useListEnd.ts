import { useCallback, useEffect, useRef, useState } from "react";
import {
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  PixelRatio,
  type ScrollViewProps,
} from "react-native";

const NEAR_END = 80;
/** The phone rounds to pixels. */
const AT_END = 1;
/** Longer than the list glides, or waits for its next frame. */
const RESTS_MS = 500;

/**
 * What the list does when a message comes: it goes there from wherever it is, or from near its end, or
 * not at all. Android takes the distance in pixels.
 */
const PLACES: Record<"goes" | "near" | "stays", ScrollViewProps["maintainVisibleContentPosition"]> =
  {
    goes: { minIndexForVisible: 0, autoscrollToTopThreshold: 1_000_000_000 },
    near: {
      minIndexForVisible: 0,
      autoscrollToTopThreshold: PixelRatio.getPixelSizeForLayoutSize(NEAR_END),
    },
    stays: { minIndexForVisible: 0 },
  };

/**
 * Keeps the list's place when rows come before it, and brings it to new messages for as long as it stands at
 * its end, or glides there: several can come in that time. `listKey`: another list has begun, at its end.
 * `hasNewer`: the rows end before the chat does; the next ones are no news.
 */
export function useListEnd(listKey: string, hasNewer: boolean) {
  const [reach, setReach] = useState<keyof typeof PLACES>(hasNewer ? "stays" : "goes");
  const [isAway, setAway] = useState(false);
  const [shownKey, setShownKey] = useState(listKey);
  if (shownKey !== listKey) {
    setShownKey(listKey);
    setReach(hasNewer ? "stays" : "goes");
    setAway(false);
  }
  const offset = useRef(0);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isWhole = useRef(!hasNewer);

  /** Also a screen reader and a keyboard lead the list away, and nothing tells of them. */
  const lookWhenItRests = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => {
      if (isWhole.current) setReach(offset.current > AT_END ? "near" : "goes");
    }, RESTS_MS);
  }, []);
  useEffect(() => () => clearTimeout(timer.current), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it begins there
  useEffect(() => {
    offset.current = 0;
    setAway(false); // again: React may apply an older `true` after what is set while it draws
  }, [listKey]);
  // Not at once: the phone may draw the last page together with what is decided here.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    isWhole.current = !hasNewer;
    if (hasNewer) setReach("stays");
    else lookWhenItRests();
  }, [listKey, hasNewer, lookWhenItRests]);

  const lead = useCallback(() => {
    setReach((before) => (before === "goes" ? "near" : before));
    lookWhenItRests();
  }, [lookWhenItRests]);
  const onScroll = useCallback(
    ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
      offset.current = nativeEvent.contentOffset.y;
      setAway(offset.current > NEAR_END);
      if (offset.current <= AT_END) setReach((before) => (before === "near" ? "goes" : before));
      lookWhenItRests();
    },
    [lookWhenItRests],
  );
  return { keepPlace: PLACES[reach], isAway, onScroll, lookWhenItRests, lead };
}
