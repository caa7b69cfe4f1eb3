import { memo } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import Svg, { Path } from "react-native-svg";
import type { Place } from "./place";
import { drawnPath, type PenStroke } from "./strokes";

/** Only the newest of them is drawn anew after each stroke, however many there are. */
const STROKES_A_LAYER = 50;

interface StrokesProps {
  place: Place;
  strokes: readonly PenStroke[];
}

export const Strokes = memo(function Strokes({ place, strokes }: StrokesProps) {
  const layers = Array.from({ length: Math.ceil(strokes.length / STROKES_A_LAYER) }, (_, i) =>
    strokes.slice(i * STROKES_A_LAYER, (i + 1) * STROKES_A_LAYER),
  );
  return (
    <View renderToHardwareTextureAndroid style={[styles.kept, KEPT_AS_DRAWN]}>
      {layers.map((layer, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: strokes come and go at the end only
        <Layer key={i} place={place} strokes={layer} />
      ))}
    </View>
  );
});

/** For the browser: what moves above it doesn't make it draw them again. */
const KEPT_AS_DRAWN = { willChange: "transform" } as ViewStyle;

/** The lists are new each time; strokes never change. */
const isSame = (before: StrokesProps, now: StrokesProps): boolean =>
  before.place === now.place &&
  before.strokes.length === now.strokes.length &&
  before.strokes.every((stroke, i) => stroke === now.strokes[i]);

export const Layer = memo(function Layer({ place, strokes }: StrokesProps) {
  const { stage, frame, scale } = place;
  const corner = [-frame.x, -frame.y, stage.width, stage.height].map((points) => points / scale);
  return (
    <Svg
      width={stage.width}
      height={stage.height}
      viewBox={corner.join(" ")}
      preserveAspectRatio="none"
      style={[styles.layer]}
    >
      {strokes.map(({ d, color, width }, i) => (
        <Path
          // biome-ignore lint/suspicious/noArrayIndexKey: strokes come and go at the end only
          key={i}
          d={drawnPath(d)}
          stroke={color}
          strokeWidth={width}
          strokeLinecap="round"
          strokeLinejoin="round"
          fill="none"
        />
      ))}
    </Svg>
  );
}, isSame);

const styles = StyleSheet.create({
  kept: { position: "absolute", inset: 0, pointerEvents: "none" },
  layer: { position: "absolute", left: 0, top: 0, pointerEvents: "none" },
});
