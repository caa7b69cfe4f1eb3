import { type ReactNode, useRef } from "react";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { Modal } from "./Modal";
import { NewWindow } from "./NewWindow";
import { useWindowAnimation } from "./useWindowAnimation";

interface OverlayModalProps {
  visible: boolean;
  /** The back key. */
  onClose: () => void;
  children: ReactNode;
}

const MARGIN = 24;

/** Dims the screen and holds a card in the middle of what the keyboard leaves free. */
export function OverlayModal({ visible, onClose, children }: OverlayModalProps) {
  const animationType = useWindowAnimation("fade", visible);
  const { top, bottom } = useSafeAreaInsets();
  // While it fades, it looks as it did: its state may be that of the next time already.
  const last = useRef(children);
  if (visible) last.current = children;
  return (
    <Modal
      transparent
      statusBarTranslucent
      visible={visible}
      animationType={animationType}
      onRequestClose={onClose}
    >
      <NewWindow style={[styles.overlay, !visible && styles.fading]}>
        <View style={[styles.room, { paddingTop: top + MARGIN, paddingBottom: bottom + MARGIN }]}>
          {last.current}
        </View>
      </NewWindow>
    </Modal>
  );
}

const styles = StyleSheet.create({
  fading: { pointerEvents: "none" },
  overlay: { flex: 1, backgroundColor: "rgba(0,0,0,0.62)" },
  room: { flex: 1, alignItems: "center", justifyContent: "center", paddingHorizontal: MARGIN },
});
