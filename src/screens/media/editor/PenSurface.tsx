import { useRef, useState } from "react";
import { StyleSheet, View } from "react-native";
import { GestureDetector } from "react-native-gesture-handler";
import { type Place, toUnits } from "./place";
import { Layer } from "./Strokes";
import { continuePath, type PenStroke, startPath } from "./strokes";
import { useDrag } from "./useDrag";

export interface Pen {
  color: string;
  /** In points of the stage. */
  width: number;
}

interface PenSurfaceProps {
  place: Place;
  pen: Pen;
  /** The finger has been put down. Each start is followed by an end. */
  onStart: () => void;
  onEnd: (stroke: PenStroke) => void;
}

/** Takes every touch on the stage, and shows the line that is being drawn. */
export function PenSurface({ place, pen, onStart, onEnd }: PenSurfaceProps) {
  const [shown, setShown] = useState<PenStroke | null>(null);
  const current = useRef<PenStroke | null>(null);
  const draw = (stroke: PenStroke | null) => {
    current.current = stroke;
    setShown(stroke);
  };
  const gesture = useDrag({
    onStart: (at) => {
      onStart();
      const d = startPath(toUnits(place, at));
      draw({ d, color: pen.color, width: pen.width / place.scale });
    },
    onMove: (_, at) => {
      const stroke = current.current;
      if (stroke) draw({ ...stroke, d: continuePath(stroke.d, toUnits(place, at)) });
    },
    onEnd: () => {
      const stroke = current.current;
      draw(null);
      if (stroke) onEnd(stroke);
    },
  });
  return (
    <GestureDetector gesture={gesture}>
      <View testID="pen-surface" style={StyleSheet.absoluteFill}>
        {shown ? <Layer place={place} strokes={[shown]} /> : null}
      </View>
    </GestureDetector>
  );
}
