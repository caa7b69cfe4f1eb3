import { useCallback, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { Gesture, type LegacyPanGesture } from "react-native-gesture-handler";
import type { Point } from "./place";

interface Drag {
  /** Where a finger was put down, in the view. */
  onStart: (at: Point) => void;
  /** How far it has come since, and where it is. */
  onMove: (way: Point, at: Point) => void;
  /** Follows each start. */
  onEnd?: () => void;
}

/** One finger, or the mouse. The gesture stays the same while what it does changes. */
export function useDrag(drag: Drag, minDistance = 0): LegacyPanGesture {
  const latest = useRef(drag);
  const isDown = useRef(false);
  useLayoutEffect(() => {
    latest.current = drag;
  });
  const end = useCallback(() => {
    if (!isDown.current) return;
    isDown.current = false;
    latest.current.onEnd?.();
  }, []);
  useEffect(() => end, [end]); // the view can go while a finger is on it
  return useMemo(
    () =>
      Gesture.Pan()
        .runOnJS(true)
        .minDistance(minDistance)
        .maxPointers(1)
        .shouldCancelWhenOutside(false)
        .onBegin(({ x, y }) => {
          isDown.current = true;
          latest.current.onStart({ x, y });
        })
        .onUpdate(({ translationX, translationY, x, y }) =>
          latest.current.onMove({ x: translationX, y: translationY }, { x, y }),
        )
        .onFinalize(end),
    [minDistance, end],
  );
}
