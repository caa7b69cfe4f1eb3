/*
 * Scans a QR code for a relay's onion address and hands it to the caller. The outer component
 * supplies the window; the inner one asks for the camera, filters repeated readings and tells the
 * user when a code is no relay. Finding an address doesn't close the window: the caller does that
 * through `visible`.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useCamera } from "@/components/useCamera";
import { normalizeOnion } from "@/net/relay";
import { CodeScanner } from "@/screens/contacts/CodeScanner";
import { useTheme } from "@/theme";
import { ScannerWindow } from "../ScannerWindow";

interface RelayQrScannerProps {
  visible: boolean;
  onClose: () => void;
  /**
   * Gets the address as `normalizeOnion` returns it, not the raw text of the code.
   */
  onOnion: (onion: string) => void;
}

/** Reads the code that a relay's start script prints. */
export function RelayQrScanner({ visible, onClose, onOnion }: RelayQrScannerProps) {
  const { t: translate } = useTranslation();
  const title = translate("relaySettings.scanTitle");
  return (
    <ScannerWindow visible={visible} title={title} onClose={onClose}>
      <Scanner onOnion={onOnion} />
    </ScannerWindow>
  );
}

function Scanner({ onOnion }: Pick<RelayQrScannerProps, "onOnion">) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { access, request } = useCamera();
  const [isWrong, setWrong] = useState(false);
  // A ref, because remembering the last text needs no redraw and must take effect before the next
  // reading.
  const last = useRef("");
  const read = (text: string) => {
    // Ten reports of code A in a row count once. Just the latest text is remembered, so A, then B,
    // then A again handles A twice.
    if (text === last.current) return; // the camera goes on reporting it
    last.current = text;
    const onion = normalizeOnion(text);
    if (onion) onOnion(onion);
    else setWrong(true);
  };
  // Until the state of the camera is known nothing is drawn, so the request below doesn't flash up
  // for somebody who has already allowed it.
  if (access === null) return null;
  if (access === "granted") {
    return (
      <CodeScanner
        size={240}
        onCode={read}
        isWrong={isWrong}
        note={translate(isWrong ? "relaySettings.scanNotRelay" : "relaySettings.scanHint")}
      />
    );
  }
  // Reached with any answer other than granted. Where the camera is absent the button is disabled,
  // as asking would change nothing.
  return (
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
  );
}

const styles = StyleSheet.create({
  permission: { flex: 1, justifyContent: "center", gap: 12, padding: 24 },
  centred: { textAlign: "center" },
});
