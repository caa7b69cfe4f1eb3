/*
 * Lays out one channel as a list line: the picture, the name with an optional mark beside it and
 * the caller's content below, then a trailing part. The same content goes either into a pressable
 * row or into a plain faded one, and callers choose between them just by passing `onPress` or not.
 */
import type { ReactNode } from "react";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import type { ThemePalette } from "@/theme";

interface ChannelLineProps {
  t: ThemePalette;
  name: string;
  picture: ReactNode;
  /** Behind the name. */
  mark?: ReactNode;
  /** Below it. */
  children: ReactNode;
  trailing: ReactNode;
  /** Without it the line only tells. */
  onPress?: () => void;
}

/** A channel in a list. */
export function ChannelLine(props: ChannelLineProps) {
  const { t, name, picture, mark, children, trailing, onPress } = props;
  const content = (
    <>
      {picture}
      <View style={styles.texts}>
        <View style={styles.line}>
          <AppText t={t} kind="strong" numberOfLines={1} style={styles.name}>
            {name}
          </AppText>
          {mark}
        </View>
        {children}
      </View>
      {trailing}
    </>
  );
  // No button at all rather than a disabled one, so a screen reader announces none. The opacity
  // fades the picture and the trailing part as well.
  if (!onPress) return <View style={[styles.row, styles.resting]}>{content}</View>;
  return (
    <Pressable
      role="button"
      aria-label={name}
      onPress={onPress}
      android_ripple={{ color: t.surface2 }}
      style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface }]}
    >
      {content}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 68,
    paddingHorizontal: 16,
    paddingVertical: 8,
  },
  resting: { opacity: 0.7 },
  texts: { flex: 1, gap: 2 },
  line: { flexDirection: "row", alignItems: "center", gap: 6 },
  name: { flexShrink: 1 },
});
