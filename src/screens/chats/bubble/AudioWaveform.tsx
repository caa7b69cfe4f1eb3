import { useTranslation } from "react-i18next";
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import type { ThemePalette } from "@/theme";

const BARS = 30;
const GAP = 2;
const MIN_HEIGHT = 3;

interface AudioWaveformProps {
  durMs: number;
  posMs: number;
  width: number;
  maxBarHeight?: number;
  onSeek?: (positionMs: number) => void;
  t: ThemePalette;
  style?: StyleProp<ViewStyle>;
  isMe?: boolean;
}

/** A share of the full height. Made from the length alone, so a note always looks the same. */
export function barHeight(durMs: number, bar: number): number {
  const seed = (durMs > 0 ? durMs : 1) * 9301 + bar * 49297 + 233280;
  return 0.18 + (0.82 * (Math.abs(Math.sin(seed) * 233280) % 1000)) / 1000;
}

export function AudioWaveform(props: AudioWaveformProps) {
  const { durMs, posMs, width, maxBarHeight = 28, onSeek, t, style, isMe = false } = props;
  const { t: translate } = useTranslation();
  const progress = durMs > 0 ? Math.min(1, posMs / durMs) : 0;
  const played = Math.round(progress * BARS);
  const barWidth = Math.max(2, (width - GAP * (BARS - 1)) / BARS);
  const colors = isMe ? [`${t.bubbleOutText}`, `${t.bubbleOutText}47`] : [t.accent, t.borderStrong];
  return (
    <View
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(progress * 100)}
      style={[styles.row, { height: maxBarHeight }, style]}
    >
      {Array.from({ length: BARS }, (_, bar) => (
        <Pressable
          // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
          key={bar}
          aria-label={translate("player.seek", { place: bar + 1, total: BARS })}
          hitSlop={4}
          tabIndex={-1} // a keyboard would stop at each of them on its way to the next message
          disabled={!onSeek || durMs <= 0}
          onPress={() => onSeek?.(Math.round((bar / BARS) * durMs))}
          style={[styles.target, { width: barWidth }]}
        >
          <View
            style={[
              styles.bar,
              {
                height: Math.max(MIN_HEIGHT, barHeight(durMs, bar) * maxBarHeight),
                backgroundColor: colors[bar < played ? 0 : 1],
              },
            ]}
          />
        </Pressable>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "flex-end", gap: GAP },
  target: { flexShrink: 1, height: "100%", justifyContent: "flex-end" },
  bar: { borderRadius: 2 },
});
