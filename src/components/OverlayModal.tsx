import { type ReactNode, useRef } from "react";
import { Modal, StyleSheet, View } from "react-native";
import { useReduceMotion } from "@/theme";

interface OverlayModalProps {
  visible: boolean;
  /** The back key. */
  onClose: () => void;
  children: ReactNode;
}

/** Dims the screen and holds a card in its middle. */
export function OverlayModal({ visible, onClose, children }: OverlayModalProps) {
  const reduceMotion = useReduceMotion();
  // While it fades, it looks as it did: its state may be that of the next time already.
  const last = useRef(children);
  if (visible) last.current = children;
  return (
    <Modal
      transparent
      statusBarTranslucent
      visible={visible}
      animationType={reduceMotion ? "none" : "fade"}
      onRequestClose={onClose}
    >
      <View style={[styles.overlay, !visible && styles.fading]}>{last.current}</View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  fading: { pointerEvents: "none" },
  overlay: {
    flex: 1,
    alignItems: "center",
    justifyContent: "center",
    padding: 24,
    backgroundColor: "rgba(0,0,0,0.62)",
  },
});
