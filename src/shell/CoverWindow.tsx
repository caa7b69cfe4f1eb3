import { type ReactNode, useEffect } from "react";
import { Keyboard, Modal, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";

interface CoverWindowProps {
  /** Its colour around what is in it. */
  ground: string;
  /** The back key. */
  onBack?: () => void;
  children: ReactNode;
}

const nothing = (): void => {};

/** Lies also over the sheets, dialogs and pictures that are open, which stay as they are. */
export function CoverWindow({ ground, onBack = nothing, children }: CoverWindowProps) {
  const { top } = useSafeAreaInsets();
  useEffect(() => Keyboard.dismiss(), []);
  return (
    <Modal statusBarTranslucent visible animationType="none" onRequestClose={onBack}>
      {/* A page gives the focus to what comes first: a key that was meant for a text does nothing. */}
      <View tabIndex={-1} style={styles.focus} />
      <View style={[styles.desk, { backgroundColor: ground }]}>
        <View style={[styles.phone, { paddingTop: top }]}>{children}</View>
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  focus: { position: "absolute", width: 0, height: 0 },
  desk: { flex: 1, alignItems: "center" },
  phone: { flex: 1, width: "100%", maxWidth: 480, overflow: "hidden" },
});
