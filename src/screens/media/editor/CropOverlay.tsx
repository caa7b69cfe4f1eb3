/*
 * Draws a crop box over the stage: dimmed strips around it, lines at its thirds, and a handle at
 * each corner. The box belongs to the caller. A drag goes from `useDrag` through `dragCropBox` to
 * `onChange`, and the box moves when it comes back as a prop.
 */
import { type ReactNode, useRef } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { GestureDetector } from "react-native-gesture-handler";
import { type CropTarget, dragCropBox } from "./cropBox";
import type { Frame, Place } from "./place";
import { useDrag } from "./useDrag";

/**
 * Side of the square that takes the touch. It is centred on its corner, so half of it reaches out
 * of the box.
 */
const HANDLE = 44;
/**
 * The visible mark is smaller and begins at the middle of the handle, which is the corner itself.
 * With the corner at 100 the handle starts at 78, and the mark at 78 + 22 = 100.
 */
const MARK = 16;

interface CropOverlayProps {
  place: Place;
  box: Frame;
  onChange: (box: Frame) => void;
}

/** The part of the picture that stays, to be moved and dragged by its corners. */
export function CropOverlay({ place, box, onChange }: CropOverlayProps) {
  // The strips above and below take the full width, those beside only the height of the box, so no
  // two overlap and darken twice. On a stage 400 high, a box with y 50 and h 100 leaves a lower
  // strip from 150 with a height of 250.
  const { x, y, w, h } = box;
  const { width, height } = place.stage;
  const drag = { place, box, onChange };
  return (
    <View style={StyleSheet.absoluteFill}>
      <View style={[styles.dim, { left: 0, top: 0, width, height: y }]} />
      <View style={[styles.dim, { left: 0, top: y, width: x, height: h }]} />
      <View style={[styles.dim, { left: x + w, top: y, right: 0, height: h }]} />
      <View style={[styles.dim, { left: 0, top: y + h, width, height: height - y - h }]} />
      <Draggable
        {...drag}
        target="box"
        style={[styles.box, { left: x, top: y, width: w, height: h }]}
      >
        {THIRDS.map((third) => (
          <View key={`column ${third}`} style={[styles.line, styles.column, { left: third }]} />
        ))}
        {THIRDS.map((third) => (
          <View key={`row ${third}`} style={[styles.line, styles.row, { top: third }]} />
        ))}
      </Draggable>
      {CORNERS.map(({ target, right, bottom, mark }) => (
        <Draggable
          key={target}
          {...drag}
          target={target}
          style={[
            styles.handle,
            { left: x + right * w - HANDLE / 2, top: y + bottom * h - HANDLE / 2 },
          ]}
        >
          <View style={[styles.mark, mark]} />
        </Draggable>
      ))}
    </View>
  );
}

/**
 * Shares of the box, so the lines follow its size without being worked out anew.
 */
const THIRDS = ["33.3%", "66.6%"] as const;

/**
 * `right` and `bottom` are factors: 0 stays at the left or upper edge, 1 adds the whole width or
 * height. With x 20 and w 200, a right handle starts at 20 + 200 - 22 = 198. The corners are drawn
 * after the box, so they lie above it where the two overlap.
 */
const CORNERS: readonly {
  target: CropTarget;
  right: 0 | 1;
  bottom: 0 | 1;
  mark: ViewStyle;
}[] = [
  {
    target: "topLeft",
    right: 0,
    bottom: 0,
    mark: { left: HANDLE / 2, top: HANDLE / 2, borderLeftWidth: 3, borderTopWidth: 3 },
  },
  {
    target: "topRight",
    right: 1,
    bottom: 0,
    mark: { right: HANDLE / 2, top: HANDLE / 2, borderRightWidth: 3, borderTopWidth: 3 },
  },
  {
    target: "bottomLeft",
    right: 0,
    bottom: 1,
    mark: { left: HANDLE / 2, bottom: HANDLE / 2, borderLeftWidth: 3, borderBottomWidth: 3 },
  },
  {
    target: "bottomRight",
    right: 1,
    bottom: 1,
    mark: { right: HANDLE / 2, bottom: HANDLE / 2, borderRightWidth: 3, borderBottomWidth: 3 },
  },
];

interface DraggableProps extends CropOverlayProps {
  target: CropTarget;
  style: StyleProp<ViewStyle>;
  children: ReactNode;
}

function Draggable({ place, box, onChange, target, style, children }: DraggableProps) {
  // The box as it was when the drag began. Movement is applied to this one and not to the latest,
  // because it counts from the start: 5 and then 12 means 12 in all, not 17.
  const start = useRef(box);
  const gesture = useDrag({
    onStart: () => {
      start.current = box;
    },
    onMove: ({ x, y }) => onChange(dragCropBox(target, start.current, x, y, place.frame)),
  });
  return (
    <GestureDetector gesture={gesture}>
      <View testID={`crop-${target}`} style={style}>
        {children}
      </View>
    </GestureDetector>
  );
}

const styles = StyleSheet.create({
  dim: { position: "absolute", backgroundColor: "rgba(0,0,0,0.6)" },
  box: { position: "absolute", borderWidth: 1.5, borderColor: "#ffffff" },
  line: { position: "absolute", backgroundColor: "rgba(255,255,255,0.4)", pointerEvents: "none" },
  column: { top: 0, bottom: 0, width: StyleSheet.hairlineWidth },
  row: { left: 0, right: 0, height: StyleSheet.hairlineWidth },
  handle: { position: "absolute", width: HANDLE, height: HANDLE },
  mark: { position: "absolute", width: MARK, height: MARK, borderColor: "#ffffff" },
});
