/*
 * Shows the code scanner on a page of its own, with a bar whose button closes it. It keeps no
 * state: the parent decides when it is visible and gets the text that was read unchecked, so
 * judging the text and closing the page are up to the parent. The scanner is mounted only while
 * the page is visible.
 */
import { useTranslation } from "react-i18next";
import { Modal, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { IconButton } from "@/components/IconButton";
import { TopBar } from "@/components/TopBar";
import { CodeScanner } from "@/screens/contacts/CodeScanner";
import { useTheme } from "@/theme";

interface DesktopQrScannerProps {
  visible: boolean;
  onClose: () => void;
  /**
   * May come again for a code that stays in view, so the caller has to ignore repeats.
   */
  onCode: (text: string) => void;
}

/** Reads the code on the screen of a desktop. */
export function DesktopQrScanner({ visible, onClose, onCode }: DesktopQrScannerProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { top, bottom } = useSafeAreaInsets();
  return (
    <Modal visible={visible} animationType="slide" onRequestClose={onClose}>
      <View
        style={[styles.page, { backgroundColor: t.bg, paddingTop: top, paddingBottom: bottom }]}
      >
        <TopBar
          t={t}
          title={translate("devices.title")}
          right={<IconButton t={t} icon="X" label={translate("common.cancel")} onPress={onClose} />}
        />
        {visible ? (
          <CodeScanner size={240} onCode={onCode} note={translate("devices.pointAtDesktopQr")} />
        ) : null}
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({ page: { flex: 1 } });
