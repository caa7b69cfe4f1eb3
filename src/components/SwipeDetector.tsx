import type { ReactElement } from "react";
import { GestureDetector, type LegacyPanGesture } from "react-native-gesture-handler";

interface SwipeDetectorProps {
  gesture: LegacyPanGesture;
  children: ReactElement;
}

/** Left out, it counts as `false`, and in browsers the menu key and the right mouse button do nothing. */
const LEFT_ALONE = null as unknown as undefined;

/** For what is swiped sideways within a list, and has a menu. */
export const SwipeDetector = ({ gesture, children }: SwipeDetectorProps) => (
  <GestureDetector gesture={gesture} touchAction="pan-y" enableContextMenu={LEFT_ALONE}>
    {children}
  </GestureDetector>
);
