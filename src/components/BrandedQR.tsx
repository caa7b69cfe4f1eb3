import { useMemo } from "react";
import { StyleSheet, View } from "react-native";
import Svg, { Path, Rect } from "react-native-svg";
import { encode } from "uqr";

interface BrandedQRProps {
  value: string;
  size?: number;
  /** Of the dark modules. */
  color?: string;
  /** Of the light ones, and of the space behind the mark. */
  background?: string;
  /** Of the mark. */
  accent?: string;
  /** The mark's size as a part of the code's, before its margin. */
  logoRatio?: number;
}

const HEXAGON = "M20 2 35 10V30L20 38 5 30V10Z";

/** One path for all dark modules: each run of a row is one rectangle. */
function modulesPath(text: string): { path: string; size: number } {
  const { data, size } = encode(text, { ecc: "H", border: 0 });
  let path = "";
  data.forEach((row, y) => {
    for (let x = 0; x < size; x++) {
      if (!row[x]) continue;
      const start = x;
      while (row[x + 1]) x++;
      path += `M${start} ${y}h${x + 1 - start}v1H${start}z`;
    }
  });
  return { path, size };
}

/** A QR code with the brand mark over its centre, which the code's error correction makes up for. */
export function BrandedQR({
  value,
  size = 220,
  color = "#0a0a0a",
  background = "#ffffff",
  accent = "#0d8f5f",
  logoRatio = 0.18,
}: BrandedQRProps) {
  const { path, size: modules } = useMemo(() => modulesPath(value), [value]);
  const markSize = size * logoRatio * (4 / 3);
  return (
    <View role="img" aria-label="QR" style={[styles.code, { width: size, height: size }]}>
      <Svg width={size} height={size} viewBox={`0 0 ${modules} ${modules}`}>
        <Rect width={modules} height={modules} fill={background} />
        <Path d={path} fill={color} />
      </Svg>
      <View style={[StyleSheet.absoluteFill, styles.mark]}>
        <Svg width={markSize} height={markSize} viewBox="-3 -3 46 46">
          <Path
            d={HEXAGON}
            fill={background}
            stroke={background}
            strokeWidth={5}
            strokeLinejoin="round"
          />
          <Path d={HEXAGON} fill="none" stroke={accent} strokeWidth={2.4} strokeLinejoin="round" />
          <Rect x={13} y={15} width={14} height={3.2} rx={0.4} fill={accent} />
          <Rect x={13} y={21.8} width={14} height={3.2} rx={0.4} fill={accent} opacity={0.55} />
        </Svg>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  code: { alignItems: "center", justifyContent: "center" },
  mark: { alignItems: "center", justifyContent: "center", pointerEvents: "none" },
});
