/*
 * Draws two ellipses that fade out from their centres, stretched over the whole parent without
 * taking touches. `Backdrop` sets colours and places in a box of 100 by 200 units, and each
 * `Light` brings its own gradient.
 */
import { useId } from "react";
import { StyleSheet, View } from "react-native";
import Svg, { Ellipse, RadialGradient, Stop } from "react-native-svg";

/** Two soft lights behind a call without pictures. */
export function Backdrop({ top, bottom }: { top: string; bottom: string }) {
  return (
    <View aria-hidden style={styles.all}>
      <Svg width="100%" height="100%" viewBox="0 0 100 200" preserveAspectRatio="none">
        <Light color={top} x={20} y={20} />
        <Light color={bottom} x={85} y={185} />
      </Svg>
    </View>
  );
}

function Light({ color, x, y }: { color: string; x: number; y: number }) {
  // The fill finds its gradient by id, so two lights sharing one could get the same colour.
  const id = useId();
  return (
    <>
      <RadialGradient id={id} cx="50%" cy="50%" r="50%">
        <Stop offset="0%" stopColor={color} stopOpacity={0.3} />
        <Stop offset="100%" stopColor={color} stopOpacity={0} />
      </RadialGradient>
      <Ellipse cx={x} cy={y} rx={90} ry={80} fill={`url(#${id})`} />
    </>
  );
}

const styles = StyleSheet.create({
  all: { position: "absolute", inset: 0, pointerEvents: "none" },
});
