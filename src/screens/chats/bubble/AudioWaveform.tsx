import { useRef } from "react";
import { useTranslation } from "react-i18next";
import {
  type AccessibilityActionEvent,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from "react-native";
import Svg, { Path } from "react-native-svg";
import { MessageButton } from "@/components/MessageButton";
import type { ThemePalette } from "@/theme";

const BARS = 30;
const GAP = 2;
const MIN_HEIGHT = 3;
/** In bars, of a screen reader. */
const STEP = 3;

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

/** One drawing: as views, the bars of a few notes would slow down the chat. */
export function AudioWaveform(props: AudioWaveformProps) {
  const { durMs, posMs, width, maxBarHeight = 28, onSeek, t, style } = props;
  const { t: translate } = useTranslation();
  const progress = durMs > 0 ? Math.min(1, posMs / durMs) : 0;
  const played = Math.round(progress * BARS);
  const barWidth = Math.max(2, (width - GAP * (BARS - 1)) / BARS);
  const [ink, rest] = props.isMe
    ? [t.bubbleOutText, `${t.bubbleOutText}47`]
    : [t.accent, t.borderStrong];
  const bars = Array.from({ length: BARS }, (_, bar) => {
    const height = Math.max(MIN_HEIGHT, barHeight(durMs, bar) * maxBarHeight);
    const x = bar * (barWidth + GAP) + barWidth / 2;
    return `M${x} ${maxBarHeight - barWidth / 2}V${maxBarHeight - height + barWidth / 2}`;
  });
  const draw = (some: readonly string[], stroke: string) => (
    <Path d={some.join("")} stroke={stroke} strokeWidth={barWidth} strokeLinecap="round" />
  );

  const drawnWidth = useRef(width);
  /** Only the beginning of a touch says where it is, in browsers. A screen reader's has no place. */
  const touchedX = useRef<number | null>(null);
  const canSeek = onSeek !== undefined && durMs > 0;
  const seekTo = (bar: number) => {
    const place = Math.max(0, Math.min(bar, BARS - 1));
    if (canSeek) onSeek(Math.round((place / BARS) * durMs));
  };
  const seekToTouch = () => {
    const x = touchedX.current;
    touchedX.current = null;
    if (x !== null) seekTo(Math.floor((x / drawnWidth.current) * BARS));
  };
  return (
    <MessageButton
      role="slider"
      accessible={canSeek && posMs > 0} // a screen reader would stop at each note for nothing
      tabIndex={-1} // and so would a keyboard
      aria-label={translate("player.seek", { place: played, total: BARS })}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(progress * 100)}
      accessibilityActions={[{ name: "increment" }, { name: "decrement" }]}
      onAccessibilityAction={({ nativeEvent }: AccessibilityActionEvent) =>
        seekTo(played + (nativeEvent.actionName === "increment" ? STEP : -STEP))
      }
      onLayout={({ nativeEvent }) => {
        drawnWidth.current = nativeEvent.layout.width;
      }}
      hitSlop={4}
      onPressIn={({ nativeEvent }) => {
        touchedX.current = nativeEvent.locationX;
      }}
      onPress={seekToTouch}
      style={[styles.all, { width, height: maxBarHeight }, style]}
    >
      <View aria-hidden style={styles.drawing}>
        <Svg
          width="100%"
          height="100%"
          viewBox={`0 0 ${width} ${maxBarHeight}`}
          preserveAspectRatio="none"
        >
          {draw(bars.slice(0, played), ink)}
          {draw(bars.slice(played), rest)}
        </Svg>
      </View>
    </MessageButton>
  );
}

const styles = StyleSheet.create({
  all: { maxWidth: "100%" },
  drawing: { flex: 1, pointerEvents: "none" },
});
