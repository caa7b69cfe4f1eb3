import { useLayoutEffect, useRef } from "react";
import type { NativeScrollEvent, NativeSyntheticEvent, ScrollViewProps } from "react-native";
import { ScrollView } from "@/components/lists";

/** No event is on its way for longer. */
const LATE_MS = 500;
/** The phone rounds to pixels. */
const SAME = 1;

interface PageScrollProps extends ScrollViewProps {
  firstRow: string;
}

/**
 * When a page comes before the rows in view, the phone keeps their place, and says so with a scroll event.
 * React Native's list takes the next one for it. One that was on its way already would lead it to the new
 * rows: it would take away those in view, and the phone loses their place with them.
 */
export function PageScroll({ firstRow, ...props }: PageScrollProps) {
  const height = useRef(0);
  const shownFirst = useRef(firstRow);
  /** The list's height before the page came, until the phone tells of the place. */
  const before = useRef<{ height: number; until: number } | null>(null);
  useLayoutEffect(() => {
    if (shownFirst.current === firstRow) return;
    shownFirst.current = firstRow;
    before.current = { height: height.current, until: Date.now() + LATE_MS };
  }, [firstRow]);

  const isLate = ({ contentSize }: NativeScrollEvent): boolean => {
    if (!before.current || Date.now() > before.current.until) return false;
    const grownBy = height.current - before.current.height; // less than 0: the first row is gone
    const isOld = contentSize.height - before.current.height <= Math.max(SAME, grownBy / 2);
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
        if (isLate(event.nativeEvent)) return;
        before.current = null;
        props.onScroll?.(event);
      }}
    />
  );
}
