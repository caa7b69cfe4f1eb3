import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { BackButton } from "@/components/BackButton";
import { Button } from "@/components/Button";
import { TopBar } from "@/components/TopBar";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { CodeScanner, SHADE } from "../CodeScanner";
import { useScannedPerson } from "./useScannedPerson";

interface ScanPageProps {
  onBack: () => void;
  /** Back to the own code. */
  onEnd: () => void;
  onAdded: (contact: Contact) => void;
}

export function ScanPage({ onBack, onEnd, onAdded }: ScanPageProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const { onCode, isAdding } = useScannedPerson(onEnd, onAdded);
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
        onPress={onEnd}
        ink="#ffffff"
        look={{ backgroundColor: SHADE, borderColor: "#ffffff66" }}
        style={[styles.cancel, { bottom: bottom + 32 }]}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  cancel: { position: "absolute", left: 32, right: 32 },
});
