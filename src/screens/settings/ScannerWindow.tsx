/*
 * Draws a full-screen window that slides in over a settings page, with a title bar, a button to
 * cancel and the caller's scanner below. The caller holds the state: visible comes in from
 * outside, and onClose merely asks for it to change.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { IconButton } from "@/components/IconButton";
import { Modal } from "@/components/Modal";
import { TopBar } from "@/components/TopBar";
import { useTheme } from "@/theme";

interface ScannerWindowProps {
  visible: boolean;
  title: string;
  /**
   * Called by the X button and, through onRequestClose, by the system's back action. The window
   * stays open until the caller sets visible to false.
   */
  onClose: () => void;
  /** Begins anew each time: nothing uses the camera while the window is closed. */
  children: ReactNode;
}

/** Over a page of settings, to read a code. */
export function ScannerWindow(props: ScannerWindowProps) {
  const { visible, title, onClose, children } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The window has no page around it to keep its content clear of the status bar and the bottom
  // edge, so it pads itself by the insets.
  const { top, bottom } = useSafeAreaInsets();
  return (
    <Modal visible={visible} animationType="slide" onRequestClose={onClose}>
      <View
        style={[styles.page, { backgroundColor: t.bg, paddingTop: top, paddingBottom: bottom }]}
      >
        <TopBar
          t={t}
          title={title}
          right={<IconButton t={t} icon="X" label={translate("common.cancel")} onPress={onClose} />}
        />
        {visible ? children : null}
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({ page: { flex: 1 } });
