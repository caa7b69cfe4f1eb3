/*
 * Asks the two people to compare the fingerprint of their call, in a card over the screen. It
 * keeps no state and reports no result: the button, a press beside the card and the modal's own
 * closing all end in `onClose`, and the owner decides through `visible`.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { OverlayModal } from "@/components/OverlayModal";
import { PrimaryButton } from "@/components/PrimaryButton";
import { VAULT_DARK as t } from "@/theme";
import { Fingerprint } from "./FingerprintCard";

interface VerifyDialogProps {
  visible: boolean;
  /**
   * May be null while the dialog is open. The note that it is pending then gives way to the
   * fingerprint as soon as the owner passes one.
   */
  fingerprint: string | null;
  onClose: () => void;
}

export function VerifyDialog({ visible, fingerprint, onClose }: VerifyDialogProps) {
  const { t: translate } = useTranslation();
  // The pressable area fills the modal and comes before the card, so the card lies over it. In the
  // other order it would cover the card and take the presses meant for the button or for selecting
  // the fingerprint.
  return (
    <OverlayModal visible={visible} onClose={onClose}>
      <Pressable
        aria-label={translate("common.done")}
        onPress={onClose}
        style={StyleSheet.absoluteFill}
      />
      <View style={styles.card}>
        <Icon name="Shield" size={34} color={t.accent} />
        <AppText t={t} kind="heading">
          {translate("call.verifyTitle")}
        </AppText>
        <AppText t={t} kind="secondary" style={styles.text}>
          {translate("call.verifyDesc")}
        </AppText>
        <View style={styles.box}>
          {fingerprint ? (
            <Fingerprint text={fingerprint} />
          ) : (
            <AppText t={t} kind="secondary" style={styles.text}>
              {translate("call.fingerprintPending")}
            </AppText>
          )}
        </View>
        <PrimaryButton t={t} label={translate("common.done")} onPress={onClose} />
      </View>
    </OverlayModal>
  );
}

/**
 * The card takes the width it is given up to 360: 320 stays 320, and 800 becomes 360.
 */
const styles = StyleSheet.create({
  card: {
    width: "100%",
    maxWidth: 360,
    alignItems: "center",
    gap: 14,
    padding: 22,
    borderWidth: 1,
    borderColor: t.border,
    borderRadius: t.radiusL,
    backgroundColor: t.surface,
  },
  text: { textAlign: "center" },
  box: {
    alignSelf: "stretch",
    padding: 14,
    borderRadius: t.radius,
    backgroundColor: t.surface2,
  },
});
