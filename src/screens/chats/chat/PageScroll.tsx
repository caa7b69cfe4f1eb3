import { useLayoutEffect, useRef } from "react";
import type { NativeScrollEvent, NativeSyntheticEvent, ScrollViewProps } from "react-native";
import { ScrollView } from "@/components/lists";

/** No event is on its way for longer. */
const LATE_MS = 500;
/** The phone rounds to pixels. */
const SAME = 1;

interface PageScrollProps extends ScrollViewProps {
  firstRow: string;
  /** The list moves, and `onScroll` isn't told yet. */
  onLate: () => void;
}

/**
 * When a page comes before the rows in view, the phone keeps their place, and says so with a scroll event.
 * React Native's list takes the next one for it. One that was on its way already would lead it to the new
 * rows: it would take away those in view, and the phone loses their place with them.
 *
 * A list that leaves out rows at its far end may be as high as before. Then each event seems to be late, and
 * the last one is handed on in the end: it tells where the list has come to rest.
 */
export function PageScroll({ firstRow, onLate, ...props }: PageScrollProps) {
  const height = useRef(0);
  const shownFirst = useRef(firstRow);
  /** The list's height before the page came, until the phone tells of the place. */
  const before = useRef<number | null>(null);
  const handOnLast = useRef<(() => void) | null>(null);
  useLayoutEffect(() => {
    if (shownFirst.current === firstRow) return;
    shownFirst.current = firstRow;
    before.current = height.current;
    const timer = setTimeout(() => {
      before.current = null;
      handOnLast.current?.();
      handOnLast.current = null;
    }, LATE_MS);
    return () => clearTimeout(timer);
  }, [firstRow]);

  const isLate = ({ contentSize }: NativeScrollEvent): boolean => {
    if (before.current === null) return false;
    const grownBy = height.current - before.current; // less than 0: the first row is gone
    const isOld = contentSize.height - before.current <= Math.max(SAME, grownBy / 2);
    return isOld && grownBy >= 0;
  };
  return (
    <ScrollView
      {...props}
      onContentSizeChange={(width, now) => {
        height.current = now;
        props.onContentSizeChange?.(width, now);
      }}
      onScroll={(event: NativeSyntheticEvent<NativeScrollEvent>) => {
        const handOn = () => props.onScroll?.(event);
        const late = isLate(event.nativeEvent);
        handOnLast.current = late ? handOn : null;
        if (late) return onLate();
        before.current = null;
        handOn();
      }}
    />
  );
}
