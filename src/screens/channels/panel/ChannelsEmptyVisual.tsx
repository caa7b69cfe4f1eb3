/*
 * Draws a globe badge in the middle of a dashed ellipse with four dots on it, coloured by the
 * theme. It is hidden from screen readers, being decoration only.
 */
import { StyleSheet, View } from "react-native";
import Svg, { Circle, Ellipse } from "react-native-svg";
import { Icon } from "@/components/Icon";
import type { ThemePalette } from "@/theme";

const WIDTH = 180;
const HEIGHT = 140;
/**
 * Works out at (90, 70). With the radii below, the strong dots sit at x 20 and 160 and the faint
 * ones at y 28 and 112, all inside the 180 by 140 area.
 */
const CENTRE = { x: WIDTH / 2, y: HEIGHT / 2 };
const ORBIT = { x: 70, y: 42 };
/**
 * Reaches 30 points from the centre, so its upper edge at y 40 stays clear of the faint dot, which
 * ends at y 33.
 */
const BADGE = 60;

/** The picture of the empty channels page. */
export function ChannelsEmptyVisual({ t }: { t: ThemePalette }) {
  const look = { backgroundColor: t.surface, borderColor: t.accent };
  return (
    <View aria-hidden style={styles.visual}>
      <View style={styles.orbit}>
        <Svg width={WIDTH} height={HEIGHT}>
          <Ellipse
            cx={CENTRE.x}
            cy={CENTRE.y}
            rx={ORBIT.x}
            ry={ORBIT.y}
            stroke={t.borderStrong}
            strokeWidth={1.5}
            strokeDasharray="4 4"
            fill="none"
          />
          {[-1, 1].map((side) => (
            <Circle
              key={`long ${side}`}
              cx={CENTRE.x + side * ORBIT.x}
              cy={CENTRE.y}
              r={5}
              fill={t.accent}
            />
          ))}
          {[-1, 1].map((side) => (
            <Circle
              key={`short ${side}`}
              cx={CENTRE.x}
              cy={CENTRE.y + side * ORBIT.y}
              r={5}
              fill={t.accent}
              opacity={0.5}
            />
          ))}
        </Svg>
      </View>
      <View style={[styles.badge, look]}>
        <Icon name="Globe" size={28} color={t.accent} />
      </View>
    </View>
  );
}

/**
 * The orbit is positioned absolutely to take it out of the layout; otherwise it would push the
 * badge off the centre instead of lying behind it.
 */
const styles = StyleSheet.create({
  visual: { width: WIDTH, height: HEIGHT, alignItems: "center", justifyContent: "center" },
  orbit: { position: "absolute" },
  badge: {
    width: BADGE,
    height: BADGE,
    borderRadius: BADGE / 2,
    borderWidth: 1.5,
    alignItems: "center",
    justifyContent: "center",
  },
});
