import { StyleSheet } from "react-native";
import { AboveKeyboard, type AboveKeyboardProps } from "./AboveKeyboard";
import { useSettled } from "./useSettled";

/** What a window shows above the keyboard. The second tap of the double tap that opened it hits nothing. */
export function NewWindow({ style, children }: AboveKeyboardProps) {
  const isSettled = useSettled();
  return (
    <AboveKeyboard style={[style, !isSettled && styles.untouchable]}>{children}</AboveKeyboard>
  );
}

const styles = StyleSheet.create({ untouchable: { pointerEvents: "none" } });
