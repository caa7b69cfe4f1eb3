import { type ReactNode, useEffect, useLayoutEffect, useRef } from "react";
import { type HostInstance, Keyboard, StyleSheet, View } from "react-native";
import { useClosing } from "@/components/closings";
import { ShownContext } from "@/components/shown";
import { useSettled } from "@/components/useSettled";
import { readerFocus } from "@/platform/readerFocus";

interface LayerProps {
  isShown: boolean;
  /** Still to be seen while another one slides over it. */
  isVisible?: boolean;
  /** It comes where something was tapped. */
  comesByTap?: boolean;
  /** For another one beside it: nothing leads back to what was tapped here. */
  isLeft?: boolean;
  /** By now, whatever has been drawn. */
  isOnTop: () => boolean;
  children: ReactNode;
}

/** What was touched while the next screen was being drawn arrives right after it. */
const LATE_TOUCHES_MS = 300;
/** The phone has to draw the page first. */
const FOCUS_DELAY_MS = 100;

/** Keeps what is in it as it is while it is out of sight, also for screen readers. */
export function Layer(props: LayerProps) {
  const { isShown, isVisible = isShown, comesByTap = false, isLeft, isOnTop, children } = props;
  const isSettled = useSettled() || !comesByTap;
  const coveredAt = useRef(Number.POSITIVE_INFINITY);
  useLayoutEffect(() => {
    coveredAt.current = isShown ? Number.POSITIVE_INFINITY : performance.now();
  }, [isShown]);
  useClosing();
  // An open keyboard would stay over the next screen, and write into this one.
  useLayoutEffect(() => (isShown ? () => Keyboard.dismiss() : undefined), [isShown]);
  // No longer than that: a sheet of this screen can still be open above the next one.
  const takesTouch = () => !isOnTop() && performance.now() - coveredAt.current < LATE_TOUCHES_MS;
  const clicked = useRef<HostInstance | null>(null);
  useEffect(() => {
    if (isLeft) clicked.current = null;
  }, [isLeft]);
  useEffect(() => {
    if (!isShown) return;
    const timer = setTimeout(() => {
      if (clicked.current) readerFocus.moveTo(clicked.current);
    }, FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isShown]);
  return (
    <View
      {...readerFocus.onClicks((view) => {
        clicked.current = view;
      })}
      aria-hidden={!isShown}
      importantForAccessibility={isShown ? "auto" : "no-hide-descendants"}
      onStartShouldSetResponderCapture={takesTouch}
      style={[
        StyleSheet.absoluteFill,
        !(isShown && isSettled) && styles.untouchable,
        !isVisible && styles.hidden,
      ]}
    >
      <ShownContext value={isShown}>{children}</ShownContext>
    </View>
  );
}

const styles = StyleSheet.create({
  untouchable: { pointerEvents: "none" },
  hidden: { display: "none" },
});
