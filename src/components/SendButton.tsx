import { ActivityIndicator, Pressable, StyleSheet } from "react-native";
import type { ThemePalette } from "@/theme";
import { EarlyTap, LONG_PRESS_MS } from "./EarlyTap";
import { Icon } from "./Icon";
import { longPress } from "./longPress";
import { PrimaryButton } from "./PrimaryButton";

interface SendButtonProps {
  t: ThemePalette;
  label: string;
  /** Asked again at the tap, by which letters may have come that aren't drawn yet. */
  canSend: () => boolean;
  onSend: () => void;
  isBusy?: boolean;
  /** At the end of a page, with its label on it. Else it is round, and stands beside a field. */
  isWide?: boolean;
  /** Of a round one: what is sent now has to wait. */
  isOffline?: boolean;
  /** Of a round one: what a long press does. */
  hold?: { label: string; open: () => void };
}

export function SendButton({ t, label, canSend, onSend, ...props }: SendButtonProps) {
  const { isBusy = false, isWide = false, isOffline = false, hold } = props;
  if (isWide) {
    const isHeld = () => !canSend();
    return <PrimaryButton t={t} label={label} busy={isBusy} disabled={isHeld} onPress={onSend} />;
  }
  const isReady = canSend() && !isBusy;
  const isBright = isReady && !isOffline;
  return (
    <Pressable
      testID="send-button"
      role="button"
      aria-label={label}
      aria-busy={isBusy}
      disabled={!isReady}
      onPress={onSend}
      delayLongPress={LONG_PRESS_MS}
      {...(hold && longPress(hold.label, hold.open))}
      style={({ pressed }) => [
        styles.round,
        { backgroundColor: isBright ? t.accent : t.surface3 },
        pressed && styles.pressed,
      ]}
    >
      {isBusy ? (
        <ActivityIndicator color={t.textDim} />
      ) : (
        <Icon name="Send" size={20} color={isBright ? t.accentInk : t.textDim} />
      )}
      <EarlyTap
        isHeld={!isReady && !isBusy}
        isReady={canSend}
        onPress={onSend}
        onLongPress={hold?.open}
      />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  round: {
    width: 48,
    height: 48,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: 24,
  },
  pressed: { opacity: 0.8 },
});
