import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { Modal, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TopBar } from "@/components/TopBar";
import { useCamera } from "@/components/useCamera";
import { normalizeOnion } from "@/net/relay";
import { CodeScanner } from "@/screens/contacts/CodeScanner";
import { useTheme } from "@/theme";

interface RelayQrScannerProps {
  visible: boolean;
  onClose: () => void;
  onOnion: (onion: string) => void;
}

/** Reads the code that a relay's start script prints. */
export function RelayQrScanner({ visible, onClose, onOnion }: RelayQrScannerProps) {
  return (
    <Modal visible={visible} animationType="slide" onRequestClose={onClose}>
      {visible ? <Scanner onClose={onClose} onOnion={onOnion} /> : null}
    </Modal>
  );
}

function Scanner({ onClose, onOnion }: Omit<RelayQrScannerProps, "visible">) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { top, bottom } = useSafeAreaInsets();
  const { access, request } = useCamera();
  const [isWrong, setWrong] = useState(false);
  const last = useRef("");
  const read = (text: string) => {
    if (text === last.current) return; // the camera goes on reporting it
    last.current = text;
    const onion = normalizeOnion(text);
    if (onion) onOnion(onion);
    else setWrong(true);
  };
  return (
    <View style={[styles.page, { backgroundColor: t.bg, paddingTop: top, paddingBottom: bottom }]}>
      <TopBar
        t={t}
        title={translate("relaySettings.scanTitle")}
        left={<IconButton t={t} icon="X" label={translate("common.cancel")} onPress={onClose} />}
      />
      {access === "granted" ? (
        <CodeScanner
          size={240}
          onCode={read}
          isWrong={isWrong}
          note={translate(isWrong ? "relaySettings.scanNotRelay" : "relaySettings.scanHint")}
        />
      ) : null}
      {access !== null && access !== "granted" ? (
        <View style={styles.permission}>
          <AppText t={t} kind="heading" style={styles.centred}>
            {translate("scanQR.permNeededTitle")}
          </AppText>
          <AppText t={t} color={t.textDim} style={styles.centred}>
            {translate("relaySettings.scanPermDesc")}
          </AppText>
          <PrimaryButton
            t={t}
            label={translate("scanQR.allowCameraBtn")}
            disabled={access === "absent"}
            onPress={() => void request()}
          />
        </View>
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  permission: { flex: 1, justifyContent: "center", gap: 12, padding: 24 },
  centred: { textAlign: "center" },
});
