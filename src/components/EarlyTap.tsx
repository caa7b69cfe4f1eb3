import { useRef } from "react";
import { StyleSheet, View } from "react-native";

export const LONG_PRESS_MS = 450;

interface EarlyTapProps {
  /** Whether the button is drawn as one that can't be pressed yet. */
  isHeld: boolean;
  /** Whether it can be by now. */
  isReady: () => boolean;
  onPress: () => void;
  onLongPress?: () => void;
}

/**
 * Lies in a button that may be disabled. Letters and taps that have waited come before a drawing, and React
 * Native holds a `disabled` that was drawn against the tap: then this takes it.
 */
export function EarlyTap({ isHeld, isReady, onPress, onLongPress = onPress }: EarlyTapProps) {
  const touchedAt = useRef(0);
  return (
    <View
      onStartShouldSetResponder={() => isHeld && isReady()}
      onResponderGrant={({ nativeEvent }) => {
        touchedAt.current = nativeEvent.timestamp;
      }}
      onResponderRelease={({ nativeEvent }) => {
        const isLong = nativeEvent.timestamp - touchedAt.current >= LONG_PRESS_MS;
        if (isLong) onLongPress();
        else onPress();
      }}
      style={StyleSheet.absoluteFill}
    />
  );
}
