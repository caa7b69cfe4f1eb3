import { StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { LEVEL_BARS, RESTING_LEVEL } from "./useVoiceRecorder";

const LIT_FROM = 0.18;
const FULL_HEIGHT = 56;
const MIN_HEIGHT = 4;

/** A shape of its own for each length: the recording itself isn't looked at. */
function shapeOf(durationMs: number): number[] {
  return Array.from({ length: LEVEL_BARS }, (_, i) => {
    const noise = Math.abs(Math.sin(durationMs * 9301 + i * 49297 + 233280) * 233280);
    return Math.max(LIT_FROM, noise % 1);
  });
}

interface LevelMeterProps {
  t: ThemePalette;
  /** While recording: how loud it has been. */
  levels?: readonly number[];
  /** Of a recording that is there. */
  durationMs?: number;
  /** How much of it has been played. */
  positionMs?: number;
}

export function LevelMeter({ t, levels, durationMs, positionMs = 0 }: LevelMeterProps) {
  const bars = levels ?? (durationMs === undefined ? null : shapeOf(durationMs));
  const progress = durationMs ? positionMs / durationMs : 0;
  const isLit = (level: number, place: number) =>
    levels ? level > LIT_FROM : bars !== null && (place + 1) / LEVEL_BARS <= progress;
  return (
    <View aria-hidden style={styles.row}>
      {(bars ?? Array<number>(LEVEL_BARS).fill(RESTING_LEVEL)).map((level, place) => (
        <View
          // biome-ignore lint/suspicious/noArrayIndexKey: a bar is a place in the row
          key={place}
          style={[
            styles.bar,
            {
              height: Math.max(MIN_HEIGHT, level * FULL_HEIGHT),
              backgroundColor: isLit(level, place) ? (levels ? t.danger : t.accent) : t.surface3,
            },
          ]}
        />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", gap: 3, height: 64 },
  bar: { width: 3, borderRadius: 1.5 },
});
