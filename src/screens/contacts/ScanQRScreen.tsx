/*
 * Scans a QR code with the camera, after asking for access to it where needed. ScanQRScreen
 * chooses by the state of that access: an empty page, the scanner or the request. Scanner then
 * connects the camera's codes with useScannedCode, which gets the caller's handlers for the
 * results.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useCamera } from "@/components/useCamera";
import { useTheme } from "@/theme";
import { CodeScanner, SHADE } from "./CodeScanner";
import { type ScanHandlers, useScannedCode } from "./useScannedCode";

interface ScanQRScreenProps extends ScanHandlers {
  onCancel: () => void;
}

export function ScanQRScreen(props: ScanQRScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { access, request } = useCamera();
  // Access isn't known yet. The empty page keeps the request from flashing up for users who have
  // already allowed the camera.
  if (access === null) return <View style={[styles.page, { backgroundColor: t.bg }]} />;
  // A component of its own, so that useScannedCode runs only with access granted and the early
  // returns here don't change the order of hooks.
  if (access === "granted") return <Scanner {...props} />;
  // Left for the remaining states. Where the camera is absent, asking can't help, so the button is
  // disabled, but the way back still works.
  return (
    <Page t={t} title={translate("scanQR.title")} onBack={props.onCancel}>
      <View style={styles.permission}>
        <AppText t={t} kind="heading" style={styles.centred}>
          {translate("scanQR.permNeededTitle")}
        </AppText>
        <AppText t={t} color={t.textDim} style={styles.centred}>
          {translate("scanQR.permNeededDesc")}
        </AppText>
      </View>
      <PrimaryButton
        t={t}
        label={translate("scanQR.allowCameraBtn")}
        disabled={access === "absent"}
        onPress={() => void request()}
      />
    </Page>
  );
}

function Scanner({ onCancel, ...handlers }: ScanQRScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // onCancel has been split off, so what is left in handlers is just what the hook takes.
  const { onCode, isAdding } = useScannedCode(handlers);
  // A contact being added changes only the note, and the scanner stays mounted. The bar comes
  // after it and is placed absolutely, so it lies over the picture; its white is fixed because it
  // stands on SHADE and not on the theme's background.
  return (
    <View style={styles.page}>
      <CodeScanner
        size={240}
        onCode={onCode}
        note={translate(isAdding ? "scanQR.adding" : "scanQR.instruction")}
      />
      <View style={[styles.bar, { backgroundColor: SHADE }]}>
        <IconButton
          t={t}
          icon="X"
          label={translate("common.close")}
          color="#ffffff"
          onPress={onCancel}
        />
        <AppText t={t} kind="heading" color="#ffffff">
          {translate("scanQR.title")}
        </AppText>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  permission: { flex: 1, justifyContent: "center", gap: 8, padding: 16 },
  centred: { textAlign: "center" },
  bar: {
    position: "absolute",
    top: 0,
    left: 0,
    right: 0,
    flexDirection: "row",
    alignItems: "center",
    gap: 4,
    minHeight: 56,
    paddingHorizontal: 4,
  },
});
