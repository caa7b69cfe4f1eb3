/*
 * Draws a pattern derived from `seed`, so the same seed gives the same picture; `color` replaces
 * only the derived hue.
 */
import { memo, useMemo } from "react";
import { View } from "react-native";
import Svg, { Path } from "react-native-svg";
import { cellsPath, identiconCells } from "./identiconCells";

interface IdenticonProps {
  seed: string;
  size?: number;
  color?: string;
  rounded?: boolean;
}

/** The picture of whoever has no photo. */
export const Identicon = memo(function Identicon({
  seed,
  size = 44,
  color,
  rounded = false,
}: IdenticonProps) {
  // Depends on the seed alone: another size or colour computes no new cells.
  const { hue, path } = useMemo(() => {
    const cells = identiconCells(seed);
    return { hue: cells.hue, path: cellsPath(cells.rows) };
  }, [seed]);
  // The path is drawn on 5 by 5 units, so at size 44 a unit is 8.8 wide.
  return (
    <View
      aria-hidden
      style={{
        width: size,
        height: size,
        borderRadius: rounded ? size / 2 : 0,
        overflow: "hidden",
      }}
    >
      <Svg width={size} height={size} viewBox="0 0 5 5">
        <Path d={path} fill={color ?? `hsl(${hue}, 60%, 58%)`} />
      </Svg>
    </View>
  );
});
