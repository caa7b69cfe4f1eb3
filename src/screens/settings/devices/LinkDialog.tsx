/*
 * Asks whether a scanned desktop may be linked, and shows its shortened key and its relay for
 * comparison. The dialog is open exactly as long as there is a pending link, so the parent closes
 * it by setting that to null. It decides nothing itself: both answers go to the parent, which also
 * says when linking is under way.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { DialogButtons } from "@/components/DialogButtons";
import { Icon } from "@/components/Icon";
import { OverlayModal } from "@/components/OverlayModal";
import { useTheme } from "@/theme";
import { type DesktopLinkQr, truncatePubKey } from "./desktopLinkQr";

interface LinkDialogProps {
  /** The desktop that is asked about. */
  pendingLink: DesktopLinkQr | null;
  /**
   * While true, a spinner takes the place of both buttons, so the link can't be confirmed a second
   * time from here.
   */
  isLinking: boolean;
  /**
   * Called by the cancel button and also when the window itself is closed.
   */
  onCancel: () => void;
  /**
   * Only passes on the answer; the dialog stays open until the parent clears `pendingLink`.
   */
  onConfirm: () => void;
}

export function LinkDialog({ pendingLink, isLinking, onCancel, onConfirm }: LinkDialogProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <OverlayModal visible={pendingLink !== null} onClose={onCancel}>
      <Card t={t} style={styles.dialog}>
        <Icon name="Monitor" size={32} color={t.accent} />
        <AppText t={t} kind="heading" style={styles.centred}>
          {translate("devices.linkDesktopConfirmTitle")}
        </AppText>
        {pendingLink ? (
          <View style={[styles.key, { backgroundColor: t.surface2, borderRadius: t.radius }]}>
            <AppText t={t} kind="label">
              {translate("devices.deviceKeyLabel")}
            </AppText>
            <AppText t={t} kind="mono">
              {truncatePubKey(pendingLink.pubKey)}
            </AppText>
            <AppText t={t} kind="secondary" numberOfLines={3}>
              {translate("devices.relay", { relay: pendingLink.relay })}
            </AppText>
          </View>
        ) : null}
        <AppText t={t} color={t.textDim} style={styles.centred}>
          {translate("devices.linkDesktopConfirmDesc")}
        </AppText>
        {isLinking ? (
          <ActivityIndicator color={t.accent} style={styles.spinner} />
        ) : (
          <View style={styles.buttons}>
            <DialogButtons
              t={t}
              label={translate("devices.link")}
              onCancel={onCancel}
              onDone={onConfirm}
            />
          </View>
        )}
      </Card>
    </OverlayModal>
  );
}

/**
 * The spinner has a fixed height, so the dialog's size doesn't depend on the indicator itself.
 */
const styles = StyleSheet.create({
  dialog: { width: "100%", maxWidth: 400, alignItems: "center", gap: 14 },
  key: { alignSelf: "stretch", gap: 4, padding: 12 },
  buttons: { alignSelf: "stretch" },
  centred: { textAlign: "center" },
  spinner: { height: 48 },
});
