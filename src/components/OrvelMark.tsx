/*
 * Draws a hexagon around two bars, hidden from screen readers. Everything is laid out on 40 units
 * and scales with `size`.
 */
import Svg, { Path, Rect } from "react-native-svg";
import type { ThemePalette } from "@/theme";

interface OrvelMarkProps {
  t: ThemePalette;
  size?: number;
  /** In the text colour instead of the accent. */
  mono?: boolean;
}

export function OrvelMark({ t, size = 32, mono = false }: OrvelMarkProps) {
  const ink = mono ? t.text : t.accent;
  // The bars are centred: 13 units on the left, 14 of bar, 13 on the right. Opacity gives the
  // lower one a second tone from the same ink.
  return (
    <Svg aria-hidden width={size} height={size} viewBox="0 0 40 40">
      <Path
        d="M20 2 35 10V30L20 38 5 30V10Z"
        stroke={ink}
        strokeWidth={2.4}
        strokeLinejoin="round"
        fill="none"
      />
      <Rect x={13} y={15} width={14} height={3.2} rx={0.4} fill={ink} />
      <Rect x={13} y={21.8} width={14} height={3.2} rx={0.4} fill={ink} opacity={0.55} />
    </Svg>
  );
}
