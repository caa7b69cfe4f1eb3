/*
 * Draws a fixed picture: a hexagon in a central circle, joined by dashed lines to four dashed
 * circles near the corners. The lines are computed from the same constants as the circles, so they
 * end at the rims and don't show through the unfilled or faintly filled discs. The accent gets
 * "1a" appended as its alpha, which needs a six-digit hex colour.
 */
import Svg, { Circle, Line, Path } from "react-native-svg";
import type { ThemePalette } from "@/theme";

/**
 * The hexagon's path is written in absolute coordinates around 120, 70, so it doesn't follow when
 * the width or height changes.
 */
const WIDTH = 240;
const HEIGHT = 140;
const CENTRE = { x: WIDTH / 2, y: HEIGHT / 2 };
const CORNERS = [
  { x: 24, y: 24 },
  { x: WIDTH - 24, y: 24 },
  { x: 24, y: HEIGHT - 24 },
  { x: WIDTH - 24, y: HEIGHT - 24 },
];
const CORNER_RADIUS = 12;
const CENTRE_RADIUS = 32;

/** The end of the line from the centre to a corner, cut where the two circles begin. */
function between(corner: { x: number; y: number }) {
  const dx = corner.x - CENTRE.x;
  const dy = corner.y - CENTRE.y;
  // Not zero for any of the four corners, so the divisions below hold.
  const length = Math.hypot(dx, dy);
  const at = (distance: number) => ({
    x: CENTRE.x + (dx / length) * distance,
    y: CENTRE.y + (dy / length) * distance,
  });
  // For the corner 24, 24 the distance is about 106.5: the line runs from about 91.1, 56.2 (32
  // from the centre) to about 34.8, 29.2 (12 short of the corner).
  return { from: at(CENTRE_RADIUS), to: at(length - CORNER_RADIUS) };
}

/** The picture of the empty groups tab. */
export function ConstellationVisual({ t }: { t: ThemePalette }) {
  return (
    <Svg aria-hidden width={WIDTH} height={HEIGHT} viewBox={`0 0 ${WIDTH} ${HEIGHT}`}>
      {CORNERS.map((corner) => {
        const { from, to } = between(corner);
        return (
          <Line
            key={`line ${corner.x} ${corner.y}`}
            x1={from.x}
            y1={from.y}
            x2={to.x}
            y2={to.y}
            stroke={t.borderStrong}
            strokeWidth={1.5}
            strokeDasharray="4 4"
          />
        );
      })}
      {CORNERS.map(({ x, y }) => (
        <Circle
          key={`circle ${x} ${y}`}
          cx={x}
          cy={y}
          r={CORNER_RADIUS}
          stroke={t.borderStrong}
          strokeWidth={1.5}
          strokeDasharray="4 3"
          fill="none"
        />
      ))}
      <Circle
        cx={CENTRE.x}
        cy={CENTRE.y}
        r={CENTRE_RADIUS}
        fill={`${t.accent}1a`}
        stroke={t.accent}
        strokeWidth={1.5}
      />
      <Path
        d="M120 56 132 63V77L120 84 108 77V63Z"
        stroke={t.accent}
        strokeWidth={1.8}
        strokeLinejoin="round"
        fill="none"
      />
    </Svg>
  );
}
