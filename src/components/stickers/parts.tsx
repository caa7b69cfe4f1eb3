import { createContext, type ReactNode, useContext, useEffect } from "react";
import {
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";
import Animated, {
  cancelAnimation,
  Easing,
  ReduceMotion,
  type SharedValue,
  useAnimatedProps,
  useAnimatedStyle,
  useSharedValue,
  withTiming,
} from "react-native-reanimated";
import { Path } from "react-native-svg";
import { useReduceMotion } from "@/theme";
import { type Loop, valueAt } from "./loop";

/** The stickers look the same in both themes. */
export const COLORS = {
  accent: "#5bf2b9",
  ink: "#06231a",
  alarm: "#ff6b6b",
  light: "#e8f0ec",
  dim: "rgba(232,240,236,0.55)",
  envelope: "#0a0e0d",
  hub: "#11181a",
} as const;

export interface StickerProps {
  size?: number;
}

export const STICKER_SIZE = 80;

/** Longer than any sticker stays on a screen. */
const FOREVER_MS = 365 * 24 * 3_600_000;

/** Words keep their size in a small frame and stand out over its sides. */
const WIDEST_WORDS = 120;

interface Stage {
  size: number;
  /** Milliseconds since the sticker was shown. */
  clock: SharedValue<number>;
}

const StageContext = createContext<Stage | null>(null);

function useStage(): Stage {
  const stage = useContext(StageContext);
  if (!stage) throw new Error("a part of a sticker stands in a Frame");
  return stage;
}

interface FrameProps {
  size: number;
  /** The moment that is shown to those who asked for fewer animations. */
  stillAtMs?: number;
  children: ReactNode;
}

/** The square that a sticker is drawn in, and the one clock that all its parts move by. */
export function Frame({ size, stillAtMs = 0, children }: FrameProps) {
  const reduceMotion = useReduceMotion();
  const clock = useSharedValue(0);
  useEffect(() => {
    clock.value = reduceMotion ? stillAtMs : 0;
    if (reduceMotion) return;
    clock.value = withTiming(FOREVER_MS, {
      duration: FOREVER_MS,
      easing: Easing.linear,
      reduceMotion: ReduceMotion.Never, // it would jump to the end
    });
    return () => cancelAnimation(clock);
  }, [clock, reduceMotion, stillAtMs]);
  return (
    <View style={[styles.frame, { width: size, height: size }]}>
      <View style={[styles.content, { width: Math.max(size, WIDEST_WORDS) }]}>
        <StageContext value={{ size, clock }}>{children}</StageContext>
      </View>
    </View>
  );
}

/** What moves of a part: offsets in layout units, the rotation in degrees. */
export interface Motion {
  x?: Loop;
  y?: Loop;
  rotate?: Loop;
  scale?: Loop;
  scaleY?: Loop;
  opacity?: Loop;
}

function lookAt({ x, y, rotate, scale, scaleY, opacity }: Motion, atMs: number) {
  "worklet";
  return {
    opacity: opacity ? valueAt(opacity, atMs) : 1,
    transform: [
      { translateX: x ? valueAt(x, atMs) : 0 },
      { translateY: y ? valueAt(y, atMs) : 0 },
      { rotate: `${rotate ? valueAt(rotate, atMs) : 0}deg` },
      { scale: scale ? valueAt(scale, atMs) : 1 },
      { scaleY: scaleY ? valueAt(scaleY, atMs) : 1 },
    ],
  };
}

interface MovingProps {
  motion: Motion;
  /** Before the first round. */
  delayMs?: number;
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
}

export function Moving({ motion, delayMs = 0, style, children }: MovingProps) {
  const { clock } = useStage();
  const look = useAnimatedStyle(
    () => lookAt(motion, clock.value - delayMs),
    [clock, motion, delayMs],
  );
  return <Animated.View style={[style, look]}>{children}</Animated.View>;
}

const AnimatedPath = Animated.createAnimatedComponent(Path);

interface StrokeProps {
  d: string;
  width: number;
  color?: string;
  /** No shorter than the line: an offset of this length hides it, and 0 shows it whole. */
  dash: number;
  offset: Loop;
}

/** A line that draws itself. */
export function Stroke({ d, width, color = COLORS.accent, dash, offset }: StrokeProps) {
  const { clock } = useStage();
  const drawn = useAnimatedProps(
    () => ({ strokeDashoffset: valueAt(offset, clock.value) }),
    [clock, offset],
  );
  return (
    <AnimatedPath
      animatedProps={drawn}
      d={d}
      fill="none"
      stroke={color}
      strokeWidth={width}
      strokeLinecap="round"
      strokeLinejoin="round"
      strokeDasharray={[dash, dash]}
    />
  );
}

interface WordProps {
  text: string;
  style: StyleProp<TextStyle>;
}

/** Part of a drawing: it doesn't grow with the system's text size. */
export function Word({ text, style }: WordProps) {
  return (
    <Text allowFontScaling={false} style={[styles.word, style]}>
      {text}
    </Text>
  );
}

interface CaptionProps {
  text: string;
  fontSize: number;
  letterSpacing: number;
  color?: string;
  /** At the bottom of the frame, unless it stands under something. */
  pinned?: boolean;
}

/** The width of a letter of the monospace fonts, as a share of their size. */
const MONO_WIDTH = 0.6;

/** Closes up the letters of a caption that is wider than its frame, and then makes them smaller. */
function fitted(text: string, fontSize: number, letterSpacing: number, width: number) {
  const room = width / text.length;
  const fittedSize = Math.min(fontSize, room / MONO_WIDTH);
  return {
    fontSize: fittedSize,
    letterSpacing: Math.min(letterSpacing, room - fittedSize * MONO_WIDTH),
  };
}

export function Caption({
  text,
  fontSize,
  letterSpacing,
  color = COLORS.accent,
  pinned = true,
}: CaptionProps) {
  const { size } = useStage();
  const letters = fitted(text, fontSize, letterSpacing, size);
  return <Word text={text} style={[styles.caption, pinned && styles.pinned, letters, { color }]} />;
}

const styles = StyleSheet.create({
  frame: { alignItems: "center", pointerEvents: "none" },
  content: { height: "100%", alignItems: "center", justifyContent: "center" },
  word: { fontFamily: "sans-serif", fontStyle: "italic" },
  caption: { fontFamily: "monospace", fontStyle: "normal", textAlign: "center" },
  pinned: { position: "absolute", left: 0, right: 0, bottom: 10 },
});
