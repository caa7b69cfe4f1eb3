/*
 * Shows a film as a bar on which a finger, a keyboard or a screen reader moves the two ends of the
 * chosen part. It keeps no part of its own: each move goes through moveHandle to onChange, and the
 * handles follow when the parent passes the new part back. The outer view takes the touches for
 * everything inside it and refuses to hand a drag over to another view that asks for it.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { type GestureResponderEvent, StyleSheet, View } from "react-native";
import { haptics } from "@/platform/haptics";
import type { ThemePalette } from "@/theme";
import { type Handle, moveHandle, type Part, timeText } from "./part";

interface RangeBarProps {
  t: ThemePalette;
  part: Part;
  durationS: number;
  maxS: number;
  /** Where the film stands. */
  positionS: number;
  /**
   * Comes with each move of a drag, and also after a key or a screen reader's action, which no
   * onRelease follows.
   */
  onChange: (part: Part, moved: Handle) => void;
  /** A finger has left the handle. */
  onRelease: () => void;
}

const HEIGHT = 56;
const HANDLE = 16;
const STEP_S = 1;

/** The whole video as a line, and the chosen part between two handles. */
export function RangeBar({ t, part, durationS, maxS, positionS, ...on }: RangeBarProps) {
  const { t: translate } = useTranslation();
  // Of the bar alone, without the padding on both sides. Zero until the first layout.
  const [width, setWidth] = useState(0);
  // Where the finger and the handle were when the drag began. It is a ref because nothing drawn
  // depends on it.
  const drag = useRef<{ handle: Handle; fromX: number; fromS: number } | null>(null);
  const shareOf = (seconds: number): `${number}%` => `${(100 * seconds) / durationS}%`;
  // The target isn't limited here and may lie outside the film; moveHandle gets the limits along
  // with it.
  const move = (handle: Handle, toS: number) =>
    on.onChange(moveHandle(part, handle, toS, { durationS, maxS }), handle);

  const begin = ({ nativeEvent: { locationX, pageX } }: GestureResponderEvent) => {
    // locationX counts from the touched view, whose padding of one handle comes before the bar.
    // With a bar of 300 and a film of 60 seconds, a touch at 166 means (166 - 16) / 300 * 60 = 30
    // seconds.
    const touchedS = ((locationX - HANDLE) / width) * durationS;
    // The nearer handle is taken, so a finger needn't hit it: in a part from 10 to 20, a touch at
    // 12 takes the start, as 2 is less than 8. Beyond either end one difference turns negative,
    // which picks the handle on that side. A tie goes to the end.
    const isNearStart = touchedS - part.startS < part.endS - touchedS;
    drag.current = isNearStart
      ? { handle: "start", fromX: pageX, fromS: part.startS }
      : { handle: "end", fromX: pageX, fromS: part.endS };
    haptics.impact("light");
  };
  const follow = ({ nativeEvent: { pageX } }: GestureResponderEvent) => {
    // Before the layout there is no width to divide by.
    if (!drag.current || width === 0) return;
    const { handle, fromX, fromS } = drag.current;
    // Counted from the beginning of the drag, not from the last move, so the handle doesn't drift
    // from the finger when a move was cut short. In a film of 60 seconds, 50 to the right on a bar
    // of 300 adds 10 seconds.
    move(handle, fromS + ((pageX - fromX) / width) * durationS);
  };

  return (
    <View
      testID="trim-range"
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width - 2 * HANDLE)}
      onStartShouldSetResponder={() => true}
      onResponderTerminationRequest={() => false}
      onResponderGrant={begin}
      onResponderMove={follow}
      onResponderRelease={on.onRelease}
      onResponderTerminate={on.onRelease}
      style={styles.touched}
    >
      <View style={[styles.bar, { backgroundColor: t.surface2 }]}>
        <View
          style={[
            styles.part,
            { left: shareOf(part.startS), right: shareOf(durationS - part.endS) },
            { borderColor: t.accent, backgroundColor: `${t.accent}33` },
          ]}
        />
        <View style={[styles.position, { left: shareOf(positionS), backgroundColor: t.text }]} />
        {(["start", "end"] as const).map((handle) => {
          const atS = handle === "start" ? part.startS : part.endS;
          // Starts from where the handle stands in the current part, so repeated steps add up once
          // the parent has passed the new one back.
          const step = (seconds: number) => move(handle, atS + seconds);
          return (
            <View
              key={handle}
              accessible
              role="slider"
              tabIndex={0}
              aria-label={translate(handle === "start" ? "trim.start" : "trim.end")}
              aria-valuemin={0}
              aria-valuemax={durationS}
              aria-valuenow={atS}
              aria-valuetext={timeText(atS)}
              accessibilityActions={[{ name: "increment" }, { name: "decrement" }]}
              onAccessibilityAction={({ nativeEvent }) =>
                step(nativeEvent.actionName === "increment" ? STEP_S : -STEP_S)
              }
              {...keys(step)}
              style={[
                styles.handle,
                { left: shareOf(atS), backgroundColor: t.accent },
                handle === "end" && styles.endHandle,
              ]}
            >
              <View style={[styles.grip, { backgroundColor: t.accentInk }]} />
            </View>
          );
        })}
      </View>
    </View>
  );
}

/** For a keyboard, which only browsers tell of. */
const keys = (step: (seconds: number) => void): object => ({
  // One second for each event, so a key held down goes on moving the handle. Other keys are left
  // alone.
  onKeyDown: ({ key }: { key: string }) => {
    if (key === "ArrowRight") step(STEP_S);
    if (key === "ArrowLeft") step(-STEP_S);
  },
});

/**
 * The start handle is shifted left by its own width and the end handle isn't, so their inner edges
 * mark the part and neither covers it. With "box-only" the touched view is itself the target of a
 * touch; begin relies on this, as locationX would otherwise count from a child.
 */
const styles = StyleSheet.create({
  /** As far as the handles, which hang outside the bar, and stay clear of Android's way back at the sides. */
  touched: {
    marginHorizontal: 2 * HANDLE,
    paddingHorizontal: HANDLE,
    pointerEvents: "box-only",
    touchAction: "none",
  } as object,
  bar: { height: HEIGHT, borderRadius: 8 },
  part: {
    position: "absolute",
    top: 0,
    bottom: 0,
    borderTopWidth: 3,
    borderBottomWidth: 3,
    pointerEvents: "none",
  },
  position: {
    position: "absolute",
    top: 6,
    bottom: 6,
    width: 2,
    marginLeft: -1,
    pointerEvents: "none",
  },
  handle: {
    position: "absolute",
    top: 0,
    bottom: 0,
    width: HANDLE,
    marginLeft: -HANDLE,
    borderTopLeftRadius: 8,
    borderBottomLeftRadius: 8,
    alignItems: "center",
    justifyContent: "center",
    pointerEvents: "none",
  },
  endHandle: {
    marginLeft: 0,
    borderTopLeftRadius: 0,
    borderBottomLeftRadius: 0,
    borderTopRightRadius: 8,
    borderBottomRightRadius: 8,
  },
  grip: { width: 3, height: 20, borderRadius: 2 },
});
