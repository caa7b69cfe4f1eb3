/*
 * Lays out the scanner with a top bar above it and a cancel button floating near the lower edge.
 * What a code leads to is decided in `useScannedPerson`, which takes the handlers and gives back
 * `onCode` for the scanner and the busy flag for its note.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { BackButton } from "@/components/BackButton";
import { Button } from "@/components/Button";
import { TopBar } from "@/components/TopBar";
import { useTheme } from "@/theme";
import { CodeScanner, SHADE } from "../CodeScanner";
import { type ScannedPersonHandlers, useScannedPerson } from "./useScannedPerson";

interface ScanPageProps extends ScannedPersonHandlers {
  onBack: () => void;
}

/** `onEnd` leads back to the own code. */
export function ScanPage({ onBack, ...handlers }: ScanPageProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  // Gets every prop but `onBack`, which belongs to the bar's arrow alone. Cancel calls `onEnd`
  // instead, the same handler that the hook calls before an alert.
  const { onCode, isAdding } = useScannedPerson(handlers);
  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("scanQR.title")}
        left={<BackButton t={t} onPress={onBack} />}
      />
      <CodeScanner
        size={220}
        onCode={onCode}
        note={isAdding ? translate("addContact.adding") : null}
      />
      <Button
        t={t}
        label={translate("common.cancel").toUpperCase()}
        aria-label={translate("addContact.cancelScanA11y")}
        onPress={handlers.onEnd}
        ink="#ffffff"
        look={{ backgroundColor: SHADE, borderColor: "#ffffff66" }}
        style={[styles.cancel, { bottom: bottom + 32 }]}
      />
    </View>
  );
}

/**
 * Being absolute, the button takes no height from the scanner. Its `bottom` is set in the
 * component because it depends on the inset.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  cancel: { position: "absolute", left: 32, right: 32 },
});
